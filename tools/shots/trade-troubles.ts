/*
 * Produces the failures of trading by controlling the server side directly. An empty pool leaves a
 * sent Pokémon waiting, and messages spoken for Juniper refuse, offer and agree on cue. The page
 * and the room advance in turns, so each message is followed by a wait for the page's answer.
 */
import { livedInPlayer } from "../../world/home/player.ts";
import { savedPokemon } from "../../world/saves/pokemon.ts";
import { RIVAL_TRADE_CODE } from "../../world/servers/rooms/trades.ts";
import { take } from "../taking.ts";

const LATER_SPECIES = 474;

/** Trades that wait, are refused and come back. */
export async function scene(folder: string): Promise<void> {
  const { world, main, page, go, read, press: pressIn, close } = await livedInPlayer(folder);
  const { pool, rooms } = world.services.rooms.trades;
  async function press(...names: (string | RegExp)[]): Promise<void> {
    for (const name of names) await pressIn(name, "#page-pokemon");
  }
  // The button on the page and the one in the dialog share a label, so the second press is limited
  // to the open dialog.
  async function send(name: RegExp): Promise<void> {
    await press(name, "Send to Shadowtrade");
    await pressIn("Send to Shadowtrade", "dialog[open]");
  }

  await go("Pokémon");
  await page.locator("#pokemon-storage img").first().waitFor({ timeout: 60_000 });
  await page.setViewportSize({ width: 900, height: 600 });
  // The pool must be empty before sending, or the Pokémon could be traded at once instead of
  // waiting.
  pool.stocked = false;
  await send(/Entei/);
  await read(/is in the Shadowtrade pool/);
  await take(page, "shadowtrade-waiting");
  await press("Cancel");
  await read(/came back to you/);
  await page.setViewportSize({ width: 900, height: 600 });
  await page.locator("#shadowtrade .recent").scrollIntoViewIfNeeded();
  await take(page, "shadowtrade-returned");

  await page.getByLabel("Trade code").fill(RIVAL_TRADE_CODE);
  await press("Join");
  await page.locator("#trade-window").waitFor();
  await press("Boxes", "Next box", /Gyarados/);
  await read(/^Look both over/);
  // This replaces the call in Electron's main process, so the link fails with a message and no
  // real browser opens.
  await main.evaluate(({ shell }) => {
    shell.openExternal = () => Promise.reject(new Error("There is no browser."));
  });
  await page.locator("#open-discord").click();
  await page.locator("#message").waitFor();
  await take(page, "trade-message");
  await page.locator("#message-close").click();

  // From here on the scene speaks for Juniper, who would agree to anything.
  const room = rooms.get(RIVAL_TRADE_CODE)!;
  const [juniper, player] = [room.seats[0]!, room.seats[1]!];
  // say is the handler the room uses for messages from Juniper, so calling it has the same effect
  // as Juniper sending one.
  const say = juniper.peer!.onMessage!;
  // The original offer is kept here because a later message replaces it, and the scene needs it
  // back for the final trade.
  const graveler = juniper.offer;
  // With send emptied, nothing reaches Juniper's own side, which can't answer and disturb the
  // script.
  juniper.peer!.send = () => {};
  say({ type: "verdict", hash: player.offer?.hash, ok: false, reason: "Its party and PC boxes are full." });
  await read(/Pick another\.$/);
  await take(page, "trade-refused");
  // The refusal is withdrawn first, so the next message shown comes from the player's own game.
  say({ type: "verdict", hash: player.offer?.hash, ok: true });
  const later = savedPokemon("colosseum", { species: LATER_SPECIES, level: 40, otName: "JUNIPER" });
  say({ type: "offer", pokemon: { game: "colosseum", data: Buffer.from(later).toString("base64") } });
  await read(/^Your game can't take/);
  await take(page, "trade-refusing");

  say({ type: "offer", pokemon: graveler });
  await read(/^Look both over/);
  await press(/^Ready/);
  await read(/^You're ready/);
  // mine and theirs are seen from Juniper's seat, so the player's hash goes second. Both are read
  // now, after the offers last changed.
  say({ type: "ready", mine: juniper.offer?.hash, theirs: player.offer?.hash });
  await read(/^Sent: waiting/);
  await take(page, "trade-sent");
  // The room expires after both sides were ready, which is what makes the page call off a trade
  // already sent.
  room.expire();
  await read("Trade called off");
  await take(page, "trade-returned");
  await press("Leave room");
  await read(/came back \(the trade/);
  await page.setViewportSize({ width: 900, height: 600 });
  await page.locator("#recent-online").scrollIntoViewIfNeeded();
  await take(page, "pokemon-returned");
  await close();
}
