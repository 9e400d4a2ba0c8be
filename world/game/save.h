/* The save that the game has in memory. */
#include <stdint.h>
#include <string.h>

#include "world.h"

#define IS_XD (GAME_NAME[0] == 'x')
/* A number of Colosseum's, or of XD's. */
#define OF(colosseum, xd) (IS_XD ? (xd) : (colosseum))
#define PLAIN_SIZE OF(0x1e000, 0x27ff8)
#define POKEMON_SIZE OF(0x138, 0xc4)
#define BOX_SIZE (0x14 + 30 * POKEMON_SIZE)
#define RETAIL_BOXES OF(3, 8)
#define BOXES_SIZE (0x10 + (32 - RETAIL_BOXES) * BOX_SIZE)
#define SHADOWS_SIZE (0x10 + 128 * 0x50)

typedef uint8_t u8;

static inline unsigned get16(const u8 *at) { return (unsigned)at[0] << 8 | at[1]; }
static inline uint32_t get32(const u8 *at) { return get16(at) << 16 | get16(at + 2); }
static inline void put16(u8 *at, unsigned value) { at[0] = (u8)(value >> 8), at[1] = (u8)value; }
static inline void put32(u8 *at, uint32_t value) { put16(at, value >> 16), put16(at + 2, value); }

extern struct save {
  bool loaded;
  uint32_t count;
  u8 plain[0x27ff8];
  /* The side files; one that the save hasn't got begins with a zero. */
  u8 boxes[0x10 + 29 * (0x14 + 30 * 0x138)], shadows[SHADOWS_SIZE];
} save;

/* Where a section of XD's save begins. */
u8 *save_section(int number);
static inline u8 *save_hero(void) { return IS_XD ? save_section(1) : save.plain + 0x78; }

/* Loads the card's newest sound copy, if it has one. */
void save_load(void);
/* Saves over the card's oldest copy. */
void save_store(void);

/* Gives the save the run that the launcher planned for a New Game, or none. */
void stamp_new_game(void);

/* Carries out a command of the launcher on the save, and gives the second line of its result. */
const char *trade_command(char *text);
/* Lets a Pokémon go: "party 0 <slot>" or "box <box> <slot>". */
void trade_release(const char *place);
void trade_hold(const char *words);
void trade_become(const char *words);
