/* The player's own music: the folder is read once, as the game starts. */
#include <dirent.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>
#include <strings.h>

#include "world.h"

static int is_music(const struct dirent *entry) {
  static const char *const extensions[] = {".ogg", ".mp3", ".flac", ".wav"};
  const char *extension = strrchr(entry->d_name, '.');
  for (size_t i = 0; extension && entry->d_name[0] != '.' && i < sizeof extensions / sizeof *extensions; i++) {
    if (!strcasecmp(extension, extensions[i])) return 1;
  }
  return 0;
}

static void start(void) {
  const char *folder = getenv("TEKO_SOUNDTRACK");
  struct dirent **files;
  int count = folder ? scandir(folder, &files, is_music, alphasort) : -1;
  for (int i = 0; i < count; i++) {
    printf("soundtrack: %s\n", files[i]->d_name);
    free(files[i]);
  }
  if (count >= 0) free(files);
}

FEATURE(.start = start)
