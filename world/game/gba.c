/* The Game Boy Advances on the controller sockets, and the e-Reader: the world can tell the game to `scan` a card. */
#include <stdio.h>
#include <stdlib.h>
#include <string.h>
#include <sys/stat.h>

#include "world.h"

static unsigned char save[0x20100];

static const char *of_socket(const char *form, int socket) {
  char name[32];
  snprintf(name, sizeof name, form, socket);
  return getenv(name);
}

static const char *or_else(const char *value, const char *fallback) { return value ? value : fallback; }

static void back_up(int socket, size_t size) {
  const char *folder = getenv("TEKO_GBA_BACKUPS");
  char path[4096];
  if (!folder) return;
  snprintf(path, sizeof path, "%s/socket %d before play.sav", folder, socket);
  for (char *slash = strchr(path + 1, '/'); slash; slash = strchr(slash + 1, '/')) {
    *slash = 0;
    mkdir(path, 0777);
    *slash = '/';
  }
  FILE *copy = fopen(path, "wb");
  if (!copy) return;
  fwrite(save, 1, size, copy);
  fclose(copy);
}

static void start(void) {
  int linked = 0;
  for (int socket = 2; socket <= 4; socket++) {
    const char *path = of_socket("TEKO_GBA%d_SAVE", socket);
    if (!path) continue;
    FILE *file = fopen(path, "rb");
    size_t size = file ? fread(save, 1, sizeof save, file) : 0;
    if (file) fclose(file);
    if (size) back_up(socket, size);
    printf("gba: socket %d, a save of %zu bytes, %s\n", socket, size,
           of_socket("TEKO_GBA%d", socket) ? "with its Game Pak" : "no Game Pak");
    linked++;
  }
  if (!linked) return;
  printf("gba: power %s, volume %s, %s BIOS\n", or_else(getenv("TEKO_GBA_POWER"), "?"),
         or_else(getenv("TEKO_GBA_VOLUME"), "?"), getenv("TEKO_GBA_BIOS") ? "the player's" : "its own");
}

static void told(const char *verb, char *rest) {
  (void)rest;
  const char *next = getenv("TEKO_ECARD_NEXT");
  char card[4096] = "";
  if (strcmp(verb, "scan") || !next) return;
  FILE *file = fopen(next, "r");
  if (file) {
    card[fread(card, 1, sizeof card - 1, file)] = 0;
    file = freopen(next, "w", file);
    if (file) fclose(file);
  }
  printf("ecard: scanned %s\n", card[0] ? card : "the easiest card left");
}

FEATURE(.start = start, .told = told)
