/* Opens every image of the folders that a play names, and says of each folder how many it could take. Like a real game, it goes on without the others. */
#include <dirent.h>
#include <stdint.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>

#include "world.h"

enum { SIGNATURE = 8, CHUNK_FRAME = 12, DEEPEST = 16 };

struct tally {
  int taken, refused;
};

static uint32_t word(const unsigned char *b) {
  return (uint32_t)b[0] << 24 | (uint32_t)b[1] << 16 | (uint32_t)b[2] << 8 | b[3];
}

static uint32_t checksum(const unsigned char *bytes, size_t size) {
  uint32_t crc = ~0u;
  while (size--) {
    crc ^= *bytes++;
    for (int bit = 0; bit < 8; bit++) crc = crc >> 1 ^ (crc & 1 ? 0xedb88320 : 0);
  }
  return ~crc;
}

/* A header with a size, pixels and an end, every chunk with its true checksum. */
static bool is_whole_png(const unsigned char *file, size_t size) {
  bool pixels = false;
  if (size < SIGNATURE || memcmp(file, "\x89PNG\r\n\x1a\n", SIGNATURE)) return false;
  for (size_t at = SIGNATURE; size - at >= CHUNK_FRAME;) {
    const unsigned char *type = file + at + 4;
    size_t length = word(file + at);
    if (length > size - at - CHUNK_FRAME || checksum(type, length + 4) != word(type + 4 + length)) return false;
    if (at == SIGNATURE && (memcmp(type, "IHDR", 4) || length != 13 || !word(type + 4) || !word(type + 8))) return false;
    pixels |= !memcmp(type, "IDAT", 4);
    at += CHUNK_FRAME + length;
    if (!memcmp(type, "IEND", 4)) return pixels && at == size;
  }
  return false;
}

static bool can_read(const char *path) {
  FILE *in = fopen(path, "rb");
  if (!in) return false;
  fseek(in, 0, SEEK_END);
  size_t size = (size_t)ftell(in);
  unsigned char *file = malloc(size + 1);
  rewind(in);
  bool whole = file && fread(file, 1, size, in) == size && is_whole_png(file, size);
  free(file);
  fclose(in);
  return whole;
}

/* The game asks for an image by its texture's size, a mark for mipmaps, and the hash of its texels. */
static bool names_a_texture(const char *name) {
  int from = 0, to = 0;
  sscanf(name, "tex1_%*ux%*u_%n", &from);
  if (!strncmp(name + from, "m_", 2)) from += 2;
  sscanf(name + from, "%*16[0-9a-f]_%n", &to);
  return from && to == 17;
}

static void count_images(const char *folder, bool textures, struct tally *tally, int depth) {
  DIR *list = depth < DEEPEST ? opendir(folder) : NULL;
  for (struct dirent *entry; list && (entry = readdir(list));) {
    const char *name = entry->d_name, *ending = strrchr(name, '.');
    char path[4096];
    if (name[0] == '.') continue;
    snprintf(path, sizeof path, "%s/%s", folder, name);
    if (!ending || strcmp(ending, ".png")) count_images(path, textures, tally, depth + 1);
    else if ((!textures || names_a_texture(name)) && can_read(path)) tally->taken++;
    else tally->refused++;
  }
  if (list) closedir(list);
}

static void read_folder(const char *what, const char *folder, bool textures) {
  if (!folder || !strcmp(folder, "0")) return;
  struct tally tally = {0};
  count_images(folder, textures, &tally, 0);
  printf("%s: %d taken and %d refused from %s\n", what, tally.taken, tally.refused, folder);
}

static void start(void) {
  read_folder("button prompts", getenv("ZRN_BUTTON_PROMPT_DIR"), false);
  read_folder("item sprites", getenv("TEKO_ITEM_SPRITES"), false);
  const char *packs = getenv("ZRN_TEXTURE_PACKS");
  char *folders = strdup(packs ? packs : "");
  for (char *folder = strtok(folders, ";"); folder; folder = strtok(NULL, ";")) read_folder("textures", folder, true);
  free(folders);
}

FEATURE(.start = start)
