/*
 * Keeps at most one co-op room for a running game, and lets both the game, by link messages, and
 * the page, by the returned functions, open, list and stop it. A room is first `opening` and then
 * `active`; host, setListed and stop each look at both, so a request in the middle of an opening
 * still takes effect. Changes are told to the game over the link and to the page through the
 * `given` callbacks. The room ends with the link.
 */
import { log } from "../../main/logs/log.ts";
import { asError } from "../../main/tasks/task-error.ts";
import type { GameLink } from "../../port/running/game-link.ts";
import type { LinkMessage } from "../../port/running/link-reader.ts";
import { formatRoomCode } from "../../rules/room-code.ts";
import { CoopRelay, type HostHello } from "./relay.ts";
import { ALONE, type Company, followPeer, joinsWith, onRoomGone, type RoomState } from "./room-state.ts";

/** Opens a story that is already running to co-op, when its game asks over the link or the page does. */

/** In the hello of a game that can. */
export const HOSTS_LIVE = "coop-host.1";

type Given = {
  game: string;
  /** Throws why this story can't be shared. */
  getHello(name: string | undefined, listed: boolean | undefined): HostHello;
  copy(code: string): void;
  onState(): void;
  onListed(listed: boolean): void;
  /** The room went by itself. */
  onGone: Parameters<typeof onRoomGone>[1];
  /** The game asked to stop while no live room is open. */
  onExternalStop(): void;
};

export type Hosted = { code: string; gamePort: number };
type LiveRoom = Hosted & {
  relay: CoopRelay;
  build: string;
  name: string;
  listed: boolean;
  company: Company;
};

export type LiveHost = ReturnType<typeof wireLiveHost>;

export function wireLiveHost(link: GameLink, given: Given) {
  let active: LiveRoom | null = null;
  let opening: { relay: CoopRelay; answer: Promise<Hosted | null> } | null = null;

  function tellHosted({ code, gamePort, build, listed, name }: LiveRoom): Hosted {
    // Flags travel as 0 or 1, the form that listedIn reads. The name goes as the message's bytes,
    // not as a field.
    link.send("coop-hosted", { code, port: gamePort, build, listed: Number(listed) }, Buffer.from(name));
    return { code, gamePort };
  }

  /** Null when it was stopped meanwhile. */
  async function open(relay: CoopRelay, hello: HostHello): Promise<Hosted | null> {
    try {
      const { code, gamePort } = await relay.host(hello);
      const { build, name } = hello;
      // Read from the relay and not from the hello, because setListed may have changed it while
      // the room was opening.
      const { listed } = relay;
      const room: LiveRoom = {
        relay,
        code: formatRoomCode(code),
        gamePort,
        build,
        name,
        listed,
        company: ALONE,
      };
      const hosted = tellHosted(room);
      active = room;
      followPeer(relay, (company) => {
        room.company = company;
        given.onState();
      });
      // stop comes first, so that state() is already null when onGone is called.
      onRoomGone(relay, (...why) => {
        stop();
        given.onGone(...why);
      });
      given.onListed(listed);
      given.onState();
      log(`Hosting co-op live (${given.game}): ${joinsWith(room.code, listed)}`);
      return hosted;
    } catch (error) {
      // A relay closed during the opening gives null in place of an error, so the game gets no
      // coop-error for it.
      if (relay.closed) return null;
      relay.close();
      throw error;
    } finally {
      // After a stop and a new host call, `opening` holds another relay, which this older attempt
      // must not clear.
      if (opening?.relay === relay) opening = null;
    }
  }

  /** Gives the open room again when there is one. */
  async function host(name?: string, listed?: boolean): Promise<Hosted | null> {
    if (active) {
      const room = active;
      // The game isn't told separately, since tellHosted below sends the new value anyway.
      if (listed !== undefined && listed !== room.listed) setListed(listed, false);
      given.onState();
      return tellHosted(room);
    }
    // Calls made during an opening share its answer, so a second relay is never made. Their name
    // and listing are not used.
    if (!opening) {
      const hello = given.getHello(name, listed);
      const relay = new CoopRelay();
      opening = { relay, answer: open(relay, hello) };
    }
    return opening.answer;
  }

  function setListed(listed: boolean, notifyGame = true): void {
    // While the room opens there is no `active` yet: the relay keeps the choice, and only onListed
    // hears of it here.
    opening?.relay.setListed(listed);
    if (active) {
      active.listed = active.relay.setListed(listed);
      // Left out when the game itself asked, so its own message isn't echoed back to it.
      if (notifyGame) link.send("coop-listed", { listed: Number(listed) });
      given.onState();
      log(listed ? "Listed co-op room in the public lobby." : "Removed co-op room from the public lobby.");
    }
    given.onListed(listed);
  }

  function stop(notifyGame = true): void {
    const room = active ?? opening;
    if (!room) return;
    room.relay.close();
    // Cleared before onState, whose listener may read state() and inUse(). A second stop then
    // finds no room and sends nothing.
    active = opening = null;
    if (notifyGame) link.send("coop-closed");
    given.onState();
    log("Closed the live co-op room.");
  }

  /** A room is open, or about to be. */
  const inUse = (): boolean => active !== null || opening !== null;
  // Only "0" means unlisted; a message without the field counts as listed.
  const listedIn = ({ fields }: LinkMessage): boolean => fields.get("listed") !== "0";

  link.on("message:coop-host", (message) => {
    // Here a missing field must stay undefined, which leaves the choice to getHello, or an open
    // room as it is.
    host(undefined, message.fields.has("listed") ? listedIn(message) : undefined).catch((error) => {
      const sentence = asError(error).message || "Could not open a co-op room.";
      log(`Live co-op host failed: ${sentence}`);
      link.send("coop-error", {}, Buffer.from(sentence));
    });
  });
  link.on("message:coop-listed", (message) => setListed(listedIn(message), false));
  link.on("message:coop-stop", () => (inUse() ? stop(false) : given.onExternalStop()));
  link.on("message:coop-copy", ({ fields }) => {
    const code = fields.get("code") || active?.code;
    if (code) given.copy(code);
  });
  link.on("close", () => stop(false));

  return {
    host,
    stop,
    setListed,
    inUse,
    // Null while the room is still opening, although inUse is already true then.
    state: (): RoomState | null =>
      active && {
        code: active.code,
        hosting: true,
        live: true,
        listed: active.listed,
        ...active.company,
      },
  };
}
