/* The parts of the generated world's game. */
#include <stdbool.h>
#include <stddef.h>

/*
 * What a file of this folder adds to the game; every .c file here is built. It leaves out what it doesn't need:
 *
 *   static void told(const char *verb, char *rest) { if (!strcmp(verb, "wave")) link_send("wave"); }
 *   FEATURE(.caps = "wave.1", .told = told)
 */
struct feature {
  /* The words it adds to the game's hello, with commas between them. */
  const char *caps;
  /* As the game starts, before the card is opened and the launcher linked. */
  void (*start)(void);
  /* Every line that the world tells the game, once game.c has done its own with it. */
  void (*told)(const char *verb, char *rest);
  /* Every message of the launcher, "welcome" first on each link. A zero follows the data. */
  void (*heard)(const char *verb, const char *line, char *data, size_t size);
  /* About every 10 ms. */
  void (*tick)(void);
  struct feature *next;
};

extern struct feature *features;
void add_feature(struct feature *feature);

#define FEATURE(...) \
  __attribute__((constructor)) static void add_this_feature(void) { \
    static struct feature feature = {__VA_ARGS__}; \
    add_feature(&feature); \
  }
#define EACH_FEATURE(step, ...) \
  for (struct feature *feature = features; feature; feature = feature->next) \
    if (feature->step) feature->step(__VA_ARGS__)

/* The launcher link: connects as the game starts, and again by the link file when the launcher is gone. */
void link_start(void);
/* Waits this long at most, hearing the launcher meanwhile. */
void link_wait(int milliseconds);
void link_send(const char *line);
void link_send_data(const char *line, const void *data, size_t size);
/* The value of a message's key=value word, empty for none; it holds until the next call. */
const char *link_field(const char *line, const char *key);
void link_drop(void);
bool link_up(void);

/* The memory card: held open from the start, as long as there is a save on it. */
void card_open(void);
/* The save's file; empty while the game plays without a card. */
const char *card_file(void);
/* Saves these bytes as the save's file. */
void card_write(const void *data, size_t size);
/* Saves what is in a file. */
void card_save(const char *from);
/* Ends the game with a failure when someone else has changed the save since. */
void card_check(void);

/* The disc image that the game was started with; null for none. */
extern const char *disc_image;

/* Takes a battle's look line, and loads the repainted model that it names. */
void wear_look(const char *line);

void fail(const char *reason);
