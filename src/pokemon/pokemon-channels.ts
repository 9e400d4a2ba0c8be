/*
 * Names the requests for Pokémon saves, e-cards, GBA files and Jirachi, and ties each channel to
 * the arguments it takes and the answer it gives. No work is done here: request is called without
 * values, and the shapes are type parameters that are gone at run time. So nothing in this table
 * checks an argument that arrives, and a changed shape has to be matched where the channel is
 * answered.
 */
import { request } from "../main/bridge.ts";
import type { StateRecord } from "../main/state-record.ts";
import type { FormChange } from "../rules/forms.ts";
import type { EditSaved } from "../saves/editor/edit-save.ts";
import type { PokemonIdentity, PokemonPlace } from "../saves/pokemon/identity.ts";
import type { Socket } from "../settings/gba.ts";
import type { EcardState } from "./ecards/ecard-requests.ts";
import type { EditOpened } from "./editor/editor-requests.ts";
import type { FoundSave } from "./gba/found-saves.ts";
import type { GbaFileKind } from "./gba/gba-requests.ts";
import type { ImportAction, Imported, ImportWindowView } from "./import/import-view.ts";
import type { PokemonPageView } from "./model/page-view.ts";

/**
 * An optional argument such as socket may be left out, while ecard-next wants its file spelled out
 * even when it is null. The answer to save-import has one of two shapes, which the caller must
 * tell apart.
 */
export const pokemonChannels = {
  "pokemon-edit-open": request<[place: PokemonPlace], EditOpened>(),
  "pokemon-edit-save": request<
    [payload: Pick<EditOpened, "game" | "place" | "identity" | "opened" | "values">],
    EditSaved
  >(),
  "pokemon-page": request<[], PokemonPageView>(),
  "pokemon-change-form": request<[place: PokemonPlace, identity: PokemonIdentity, to: number], FormChange>(),
  "save-import": request<[action: ImportAction, value?: unknown], ImportWindowView | Imported>(),
  "ecard-state": request<[], EcardState>(),
  "ecard-next": request<[file: string | null], EcardState>(),
  "ecard-import": request<[], EcardState>(),
  "ecard-choose-folder": request<[], EcardState>(),
  "choose-gba-file": request<[kind: GbaFileKind, socket?: Socket], StateRecord>(),
  "clear-gba-file": request<[kind: GbaFileKind, socket?: Socket], StateRecord>(),
  "use-gba-save": request<[socket: Socket, file: string], StateRecord>(),
  "gba-suggestions": request<[], FoundSave[]>(),
  "open-gba-backups": request<[], string>(),
  "receive-jirachi": request<[socket: Socket], StateRecord & { message: string }>(),
  "receive-jirachi-colosseum": request<[], { message: string }>(),
};
