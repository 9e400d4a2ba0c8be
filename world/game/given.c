/* The bindings and the language that a play names: each is read, and told in a line. */
#include <stdio.h>
#include <stdlib.h>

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

static void start(void) {
  const char *bindings = getenv("TEKO_BINDINGS"), *language = getenv("TEKO_LANGUAGE");
  if (bindings) read_bindings(bindings);
  if (language) read_language(language);
}

FEATURE(.start = start)
