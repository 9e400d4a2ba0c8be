/* The bindings, the language and the folders of pictures that a play names: each is read, and told in a line. */
#include <dirent.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>

#include "world.h"

static FILE *open_in(const char *folder, const char *name) {
  char path[4400];
  snprintf(path, sizeof path, "%s/%s", folder, name);
  return fopen(path, "rb");
}

static void read_bindings(const char *path) {
  char line[1024], control[64], sign;
  int controls = 0;
  FILE *file = fopen(path, "r");
  if (!file) fail("the bindings can't be read");
  while (fgets(line, sizeof line, file)) {
    if (line[0] == '#' || line[0] == '\n') continue;
    if (sscanf(line, "%63s %c", control, &sign) != 2 || sign != '=') fail("a binding names no control");
    controls++;
  }
  fclose(file);
  printf("bindings: %d controls\n", controls);
}

static void read_language(const char *folder) {
  FILE *file = open_in(folder, "text.txt");
  if (!file) file = open_in(folder, "pack.json");
  if (!file) fail("the language has no text");
  long size = 0;
  while (fgetc(file) != EOF) size++;
  fclose(file);
  printf("language: %ld bytes\n", size);
}

static bool is_png(const char *folder, const char *name) {
  char head[8];
  FILE *file = open_in(folder, name);
  if (!file) return false;
  size_t size = fread(head, 1, sizeof head, file);
  fclose(file);
  return size == sizeof head && !memcmp(head, "\x89PNG\r\n\x1a\n", sizeof head);
}

/* The game draws its own in place of a picture that it can't read, so that is no failure. */
static void read_pictures(const char *what, const char *folder) {
  if (!folder || !strcmp(folder, "0")) return;
  DIR *listing = opendir(folder);
  int read = 0, unreadable = 0;
  for (struct dirent *entry; listing && (entry = readdir(listing));) {
    const char *extension = strrchr(entry->d_name, '.');
    if (!extension || strcmp(extension, ".png")) continue;
    if (is_png(folder, entry->d_name)) read++;
    else unreadable++;
  }
  if (listing) closedir(listing);
  printf("%s: %d pictures, %d unreadable\n", what, read, unreadable);
}

static void start(void) {
  const char *bindings = getenv("TEKO_BINDINGS"), *language = getenv("TEKO_LANGUAGE");
  const char *packs = getenv("ZRN_TEXTURE_PACKS");
  if (bindings) read_bindings(bindings);
  if (language) read_language(language);
  read_pictures("button prompts", getenv("ZRN_BUTTON_PROMPT_DIR"));
  read_pictures("item sprites", getenv("TEKO_ITEM_SPRITES"));
  char *folders = strdup(packs ? packs : "");
  for (char *folder = strtok(folders, ";"); folder; folder = strtok(NULL, ";")) read_pictures("textures", folder);
  free(folders);
}

FEATURE(.start = start)
