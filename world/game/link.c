/* The launcher link. */
#include <arpa/inet.h>
#include <poll.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>
#include <sys/socket.h>
#include <unistd.h>

#include "world.h"

static int launcher = -1;

void link_drop(void) {
  if (launcher >= 0) close(launcher);
  launcher = -1;
}

void link_send(const char *line) {
  if (launcher >= 0) dprintf(launcher, "%s\n", line);
}

/* Links to the launcher that listens at "<port>:<token>". */
static void connect_to(const char *place) {
  struct sockaddr_in address = {.sin_family = AF_INET};
  const char *token = strchr(place, ':');
  if (!token) return;
  address.sin_port = htons((unsigned short)atoi(place));
  address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
  launcher = socket(AF_INET, SOCK_STREAM, 0);
  if (connect(launcher, (struct sockaddr *)&address, sizeof address)) {
    link_drop();
    return;
  }
  dprintf(launcher, "hello link=1 token=%.*s game=%s caps=world.1\n", (int)strcspn(token + 1, "\n"), token + 1,
          GAME_NAME);
}

void link_start(void) {
  const char *place = getenv("TEKO_LINK");
  if (place) connect_to(place);
}

/* Another launcher may be there by now. */
static void find_launcher(void) {
  const char *file = getenv("TEKO_LINK_FILE");
  char place[256] = "";
  FILE *in = file ? fopen(file, "r") : NULL;
  if (!in) return;
  if (fgets(place, sizeof place, in)) connect_to(place);
  fclose(in);
}

void link_wait(int milliseconds) {
  char heard[4096];
  struct pollfd wait = {.fd = launcher, .events = POLLIN};
  if (poll(&wait, launcher >= 0, milliseconds) <= 0) {
    if (launcher < 0) find_launcher();
    return;
  }
  ssize_t size = read(launcher, heard, sizeof heard);
  if (size > 0) printf("launcher: %.*s", (int)size, heard);
  else link_drop();
}
