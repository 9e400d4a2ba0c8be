/* The parts of the generated world's game. */
#include <stdbool.h>

/* The launcher link: connects as the game starts, and again by the link file when the launcher is gone. */
void link_start(void);
/* Waits this long at most, hearing the launcher meanwhile. */
void link_wait(int milliseconds);
void link_send(const char *line);
void link_drop(void);

/* The memory card: held open from the start, as long as there is a save on it. */
void card_open(void);
/* Saves what is in a file. */
void card_save(const char *from);
/* Ends the game with a failure when someone else has changed the save since. */
void card_check(void);

void fail(const char *reason);
