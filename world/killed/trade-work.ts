import { useFolders } from "../../src/main/folders.ts";
import { editCard, readCard } from "../../src/saves/model/card.ts";
import { giveTo, takeFrom } from "../../src/saves/model/changes.ts";

/** One change of a played Colosseum save that rewrites the save, its bank and its Shadow entries. */
export async function moveAndReceive(data: string, card: string, shadow: string): Promise<void> {
  useFolders({ data });
  const leaving = readCard(card, "colosseum")?.boxes[3]?.pokemon[0];
  await editCard(
    card,
    "colosseum",
    (ctx) => leaving && takeFrom(ctx, leaving) && giveTo(ctx, Buffer.from(shadow, "hex")),
    { backUp: () => {} },
  );
}
