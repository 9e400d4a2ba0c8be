/* The save's copies in its file, and the files beside it. */
#include "save.h"

#include <stdio.h>
#include <stdlib.h>

#define COPIES OF(3, 2)
#define COPY_SIZE OF(0x1e000, 0x28000)
#define FILE_SIZE (size_t)(0x6000 + COPIES * COPY_SIZE)

struct save save;
static u8 file[0x6000 + 3 * 0x1e000];
/* The copy that was loaded or saved last. */
static int current;

static uint32_t turn(uint32_t value, int by) { return value << by | value >> (32 - by); }

static void sha1(const u8 *data, size_t size, u8 digest[20]) {
  uint32_t h[5] = {0x67452301, 0xefcdab89, 0x98badcfe, 0x10325476, 0xc3d2e1f0}, w[80];
  for (size_t at = 0; at < size + 9; at += 64) {
    u8 block[64] = {0};
    if (at < size) memcpy(block, data + at, size - at < 64 ? size - at : 64);
    if (at <= size && size < at + 64) block[size - at] = 0x80;
    if (at + 64 >= size + 9) put32(block + 60, (uint32_t)size * 8);
    uint32_t a = h[0], b = h[1], c = h[2], d = h[3], e = h[4];
    for (int i = 0; i < 80; i++) {
      w[i] = i < 16 ? get32(block + i * 4) : turn(w[i - 3] ^ w[i - 8] ^ w[i - 14] ^ w[i - 16], 1);
      uint32_t mixed = i < 20   ? ((b & c) | (~b & d)) + 0x5a827999
                       : i < 40 ? (b ^ c ^ d) + 0x6ed9eba1
                       : i < 60 ? ((b & c) | (b & d) | (c & d)) + 0x8f1bbcdc
                                : (b ^ c ^ d) + 0xca62c1d6;
      uint32_t next = turn(a, 5) + mixed + e + w[i];
      e = d, d = c, c = turn(b, 30), b = a, a = next;
    }
    h[0] += a, h[1] += b, h[2] += c, h[3] += d, h[4] += e;
  }
  for (int i = 0; i < 5; i++) put32(digest + i * 4, h[i]);
}

/* Colosseum's mask, on or off: each piece's key is the digest of the masked piece before. */
static void mask(u8 *copy, bool on) {
  u8 key[20], next[20];
  for (int i = 0; i < 20; i++) key[i] = (u8)~copy[0x1dfec + i];
  for (u8 *piece = copy + 0x18; piece < copy + 0x1dfdc; piece += 20) {
    if (!on) sha1(piece, 20, next);
    for (int i = 0; i < 20; i++) piece[i] ^= key[i];
    if (on) sha1(piece, 20, next);
    memcpy(key, next, 20);
  }
}

/* XD's cipher, on (1) or off (-1). */
static void cipher(u8 *pack, int sign) {
  static const unsigned steps[4] = {0x43, 0x29, 0x17, 0x13};
  unsigned keys[4], grown[4];
  for (int i = 0; i < 4; i++) keys[i] = get16(pack + i * 2);
  for (u8 *group = pack + 8; group < pack + 0x27fd0; group += 8) {
    for (int i = 0; i < 4; i++) {
      put16(group + i * 2, get16(group + i * 2) + (unsigned)sign * keys[i]);
      grown[i] = keys[i] + steps[i];
    }
    for (int j = 0; j < 4; j++) {
      keys[j] = 0;
      for (int i = 0; i < 4; i++) keys[j] |= (grown[i] >> 4 * j & 15) << 4 * i;
    }
  }
}

/* Sets XD's sums, and tells whether they were right already. */
static bool sum_up(u8 *pack) {
  u8 before[16], sums[16];
  memcpy(before, pack + 8, 16);
  memset(pack + 8, 0, 16);
  for (int lane = 0; lane < 4; lane++) {
    uint32_t sum = 0;
    for (int at = 0; at < 0x9ff4; at += 2) sum += get16(pack + lane * 0x9ff4 + at);
    put32(sums + 12 - lane * 4, turn(sum, 16));
  }
  memcpy(pack + 8, sums, 16);
  return !memcmp(before, sums, 16);
}

u8 *save_section(int number) { return save.plain + 0xa0 + turn(get32(save.plain + 0x38 + number * 4), 16); }

static u8 *copy_at(int index) { return file + 0x6000 + index * COPY_SIZE; }
static u8 *side_stamp(void) { return IS_XD ? save_section(10) + 0x40 : save.plain + 0x1dfa8; }
static const u8 SIDE_MARK[8] = "CPSD\1";

static FILE *open_side(const u8 *id, const char *kind, const char *mode) {
  char name[4200];
  int stem = (int)strlen(card_file()) - 4;
  snprintf(name, sizeof name, "%.*s-%08x%08x.%s", stem, card_file(), get32(id), get32(id + 4), kind);
  return fopen(name, mode);
}

static void load_side(u8 *data, size_t size, const u8 *id, const char *kind) {
  FILE *in = memcmp(side_stamp(), SIDE_MARK, 8) ? NULL : open_side(id, kind, "rb");
  if (!in || fread(data, 1, size, in) != size) data[0] = 0;
  if (in) fclose(in);
}

static void store_side(const u8 *data, size_t size, u8 *id, const char *kind) {
  u8 digest[20];
  if (!data[0]) return;
  if (memcmp(side_stamp(), SIDE_MARK, 8)) memcpy(memset(side_stamp(), 0, 24), SIDE_MARK, 8);
  sha1(data, size, digest);
  if (!memcmp(id, digest, 8)) return;
  FILE *out = open_side(memcpy(id, digest, 8), kind, "wb");
  if (!out || fwrite(data, 1, size, out) != size || fclose(out)) fail("the game can't be saved");
}

static bool open_copy(const u8 *copy) {
  u8 digest[20];
  memcpy(save.plain, copy + OF(0, 8), PLAIN_SIZE);
  if (IS_XD) return cipher(save.plain, -1), sum_up(save.plain);
  put32(save.plain + 0x0c, 0);
  mask(save.plain, false);
  sha1(save.plain, 0x1dfd8, digest);
  return !memcmp(digest, save.plain + 0x1dfec, 20);
}

void save_load(void) {
  FILE *in = fopen(card_file(), "rb");
  bool whole = in && fread(file, 1, sizeof file, in) == FILE_SIZE;
  if (in) fclose(in);
  save.loaded = false;
  for (uint32_t below = UINT32_MAX; whole && below && !save.loaded; below = save.count) {
    save.count = 0;
    for (int i = 0; i < COPIES; i++) {
      uint32_t count = get32(copy_at(i) + 4);
      if (count < below && count > save.count) save.count = count, current = i;
    }
    save.loaded = save.count && open_copy(copy_at(current));
  }
  if (!save.loaded) return;
  load_side(save.boxes, BOXES_SIZE, side_stamp() + 8, "boxes");
  load_side(save.shadows, SHADOWS_SIZE, side_stamp() + 16, "shadows");
}

void save_store(void) {
  store_side(save.boxes, BOXES_SIZE, side_stamp() + 8, "boxes");
  store_side(save.shadows, SHADOWS_SIZE, side_stamp() + 16, "shadows");
  u8 *copy = copy_at(current = (current + 1) % COPIES);
  uint32_t sum = 0;
  memcpy(copy + OF(0, 8), save.plain, PLAIN_SIZE);
  put32(copy + 4, ++save.count);
  if (IS_XD) {
    for (int i = 0; i < 8; i++) sum += copy[i];
    put32(copy + 0xa8 + 0x38, sum);
    sum_up(copy + 8);
    cipher(copy + 8, 1);
  } else {
    sha1(copy, 0x1dfd8, copy + 0x1dfec);
    mask(copy, true);
    for (int at = 0; at < 0x20; at += 4) sum += get32(copy + at);
    put32(copy + 0x0c, -sum);
  }
  card_write(file, FILE_SIZE);
}
