/*
 * Connects the page's requests to the model. The arguments of a form change are turned into a
 * place, an identity and a number before `changeForm` sees them.
 */
import type { Answers } from "../../main/bridge.ts";
import { numberOf } from "../../rules/values.ts";
import { identityFrom, placeFrom } from "../../saves/pokemon/identity.ts";
import type { pokemonChannels } from "../pokemon-channels.ts";
import { changeForm } from "./forms.ts";
import { pokemonPage } from "./page-model.ts";

export const pokemonPageRequests = {
  "pokemon-page": pokemonPage,
  "pokemon-change-form": (_sender, place, identity, to) =>
    changeForm(placeFrom(place), identityFrom(identity), numberOf(to)),
} satisfies Partial<Answers<typeof pokemonChannels>>;
