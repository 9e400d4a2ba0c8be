/* The memory card, a folder of files that the game finds by itself. */
#include <fcntl.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>
#include <sys/stat.h>
#include <unistd.h>

#include "world.h"

static char save[4096];
static int held = -1;
static struct stat known;

static void make_folders(const char *file) {
  char folder[4096];
  snprintf(folder, sizeof folder, "%s", file);
  for (char *end = folder + 1; (end = strchr(end, '/')); end++) {
    *end = 0;
    mkdir(folder, 0755);
    *end = '/';
  }
}

static void hold(void) {
  if (held >= 0) close(held);
  held = open(save, O_RDWR);
  if (held >= 0) fstat(held, &known);
}

void card_open(void) {
  const char *data = getenv("XDG_DATA_HOME"), *home = getenv("HOME");
  int xd = !strcmp(GAME_NAME, "xd"), slot = 1;
  char cards[2048], name[2100], folder[16] = "card-a";
  if (data && *data) snprintf(cards, sizeof cards, "%s/teko-port%s", data, xd ? "/xd" : "");
  else snprintf(cards, sizeof cards, "%s/.local/share/teko-port%s", home ? home : "", xd ? "/xd" : "");
  snprintf(name, sizeof name, "%s/card-slot", cards);
  FILE *in = fopen(name, "r");
  if (in) {
    if (fscanf(in, "%d", &slot) != 1) slot = 1;
    fclose(in);
  }
  if (slot > 1 && slot < 100) snprintf(folder, sizeof folder, "card-a-%d", slot);
  snprintf(save, sizeof save, "%s/%s/%s.dat", cards, folder, xd ? "PokemonXD" : "pokemon_colosseum");
  hold();
}

void card_check(void) {
  struct stat now;
  if (held < 0) return;
  if (stat(save, &now) || now.st_ino != known.st_ino || now.st_size != known.st_size ||
      now.st_mtim.tv_sec != known.st_mtim.tv_sec || now.st_mtim.tv_nsec != known.st_mtim.tv_nsec)
    fail("the memory card changed while the game had it open");
}

const char *card_file(void) { return save; }

void card_write(const void *data, size_t size) {
  char fresh[4200];
  card_check();
  make_folders(save);
  snprintf(fresh, sizeof fresh, "%s.%d.new", save, (int)getpid());
  FILE *out = fopen(fresh, "wb");
  if (!out || fwrite(data, 1, size, out) != size || fclose(out) || rename(fresh, save))
    fail("the game can't be saved");
  hold();
  puts("saved");
}

void card_save(const char *from) {
  static char data[1 << 20];
  FILE *in = fopen(from, "rb");
  if (!in) fail("the game can't be saved");
  card_write(data, fread(data, 1, sizeof data, in));
  fclose(in);
}
