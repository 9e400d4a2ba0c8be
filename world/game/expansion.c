/* The expansion file: read whole as the game starts, each chunk to its last byte. "pokemon <row>" tells of one. */
#include <stdint.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>

#include "world.h"

enum { HEAD = 32, SPECIES_ROW = 0x11c, MOVE_ROW = 0x38, ROWS = 0x8000, DOLL = 1, PACKS_OWN = 2 };

static struct pokemon {
  const uint8_t *row;
  char name[32];
  unsigned base, flags, models, sprites, cries, more_moves, more_evolutions;
} pokemon[ROWS];
static const uint8_t *at, *end;

static const uint8_t *take(size_t size) {
  if (size > (size_t)(end - at)) fail("the expansion file is cut short");
  return (at += size) - size;
}

static uint32_t number(int size) {
  uint32_t value = 0;
  while (size--) value = value << 8 | *take(1);
  return value;
}

/* Letters past ASCII read as "?". */
static void text(char *into, size_t room) {
  size_t length = 0;
  for (uint32_t left = number(2); left; left--) {
    uint32_t unit = number(2);
    if (length + 1 < room) into[length++] = unit < 128 ? unit : '?';
  }
  if (room) into[length] = 0;
}

static unsigned list(size_t each) {
  uint32_t count = number(4);
  take(count * each);
  return count;
}

static void species(struct pokemon *one) {
  one->base = number(2);
  one->flags = number(1);
  take(1);
  one->row = take(SPECIES_ROW);
  text(one->name, sizeof one->name);
  text(NULL, 0);
  text(NULL, 0);
}

static void moves(void) {
  char first[16] = "", name[16];
  uint32_t count = number(4);
  for (uint32_t i = 0; i < count; i++) {
    take(2);
    text(i ? name : first, sizeof name);
    text(NULL, 0);
    take(2 + MOVE_ROW);
  }
  printf("expansion: %u moves, from %s\n", count, first);
}

static void mechanics(void) {
  unsigned generation = number(4) >> 24, features = number(4), categories = number(2), changed = number(2);
  take(categories + changed * (2 + MOVE_ROW));
  list(4);
  printf("expansion: rules of generation %u, features %x\n", generation, features);
}

static void types(void) {
  if (number(1) != 1) fail("the expansion file's types are of another version");
  unsigned count = number(3) >> 16, retyped = list(4);
  printf("expansion: %u types, %u Pokemon and %u moves retyped\n", count, retyped, list(4));
}

static void sprites(struct pokemon *one) {
  uint32_t sizes[3];
  for (int i = 0; i < 3; i++) sizes[i] = number(4);
  take(HEAD - sizeof sizes);
  for (int i = 0; i < 3; i++) {
    if (!sizes[i]) continue;
    const uint8_t *file = take(sizes[i]);
    uint32_t tiles = ((file[0] << 8 | file[1]) + 3) / 4 * (((file[2] << 8 | file[3]) + 3) / 4);
    if (file[0x0b] != 0x45 || sizes[i] != 0x80 + tiles * 64) fail("a sprite isn't an RGBA8 texture");
    one->sprites++;
  }
}

static void chunk(const char *tag, struct pokemon *one) {
#define IS(name) !memcmp(tag, name, 4)
  if (IS("SPEC")) species(one);
  else if (IS("MORE")) {
    one->more_moves = number(2);
    one->more_evolutions = number(2);
    take(one->more_moves * 4 + one->more_evolutions * 6);
  } else if (IS("MODL")) take(end - at), one->models++;
  else if (IS("CRYW")) {
    if (memcmp(take(end - at), "RIFF", 4)) fail("a cry isn't a WAV file");
    one->cries++;
  } else if (IS("SPRT")) sprites(one);
  else if (IS("ROWS")) printf("expansion: %u of the game's own rows changed\n", list(4 + SPECIES_ROW));
  else if (IS("MOVE")) moves();
  else if (IS("MECH")) mechanics();
  else if (IS("TYPE")) types();
  else if (IS("SPCH")) printf("expansion: %u with other stats or a hidden ability\n", list(10));
  else if (IS("SPEX")) printf("expansion: %u with other experience\n", list(4));
  else if (IS("FROW")) printf("expansion: %u form rows\n", list(8));
  else if (IS("RELN")) puts("expansion: Move Relearner");
  else at = end;
  if (at != end) fail("a chunk of the expansion file is longer than what it holds");
}

static void tell_of(unsigned id) {
  const struct pokemon *one = &pokemon[id % ROWS];
  printf("expansion: row %u", id);
  if (one->row) {
    const uint8_t *row = one->row;
    printf(" is %s%s on %u, #%u, types %u/%u, HP %u, evolves into %u,", one->name, one->flags & DOLL ? " (doll)" : "",
           one->base, row[0x12] << 8 | row[0x13], row[0x30], row[0x31], row[0x85], row[0xa0] << 8 | row[0xa1]);
  }
  printf(" has %u models, %u sprites, %u cries, %u more moves, %u more evolutions\n", one->models, one->sprites,
         one->cries, one->more_moves, one->more_evolutions);
}

static void start(void) {
  const char *path = getenv("TEKO_POKEMON_PACKS");
  if (!path) return;
  FILE *file = fopen(path, "rb");
  if (!file || fseek(file, 0, SEEK_END)) {
    puts("expansion: the file can't be opened");
    return;
  }
  size_t size = ftell(file);
  uint8_t *bytes = malloc(size + 1);
  rewind(file);
  if (!bytes || fread(bytes, 1, size, file) != size) fail("the expansion file can't be read");
  fclose(file);

  at = bytes, end = bytes + size;
  if (number(4) != 0x43504b4d || number(4) != 1) fail("that is no expansion file of this version");
  uint32_t chunks = number(4);
  if (number(4) != size) fail("the expansion file isn't as long as it says");
  take(HEAD - 16);
  for (; chunks; chunks--) {
    const char *tag = (const char *)take(4);
    uint32_t length = number(4), id = number(2);
    take(HEAD - 10);
    const uint8_t *body = take(((size_t)length + HEAD - 1) / HEAD * HEAD), *next = at;
    at = body, end = body + length;
    chunk(tag, &pokemon[id % ROWS]);
    at = next, end = bytes + size;
  }
  if (at != end) fail("the expansion file goes on after its last chunk");

  unsigned added = 0, dolls = 0, models = 0;
  for (unsigned id = 0; id < ROWS; id++) {
    added += pokemon[id].row != NULL;
    dolls += pokemon[id].flags & DOLL;
    models += pokemon[id].models;
    if (pokemon[id].flags & PACKS_OWN) tell_of(id);
  }
  if (added || models) printf("expansion: %u Pokemon added, %u of them dolls; %u models\n", added, dolls, models);
}

static void told(const char *verb, char *rest) {
  if (!strcmp(verb, "pokemon")) tell_of(atoi(rest));
}

FEATURE(.start = start, .told = told)
