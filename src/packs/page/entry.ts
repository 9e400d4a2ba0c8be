/*
 * Connects the model dialogs and drawings to the page at load, and hands other parts of the page
 * the services that open offers, follow settings and show progress.
 */
import "./models.css";
import { onDraw } from "../../page/draw.ts";
import { current } from "../../page/record.ts";
import type { Services } from "../../page/services.ts";
import { followSetting, offerModels, renderOffer, wireOffers } from "./model-offers.ts";
import { renderModelSources, renderSources } from "./model-sources.ts";
import { modelTexturesNote } from "./model-words.ts";

wireOffers();
for (const draw of [renderSources, renderModelSources, renderOffer]) onDraw("model-sources", draw);
export const packsServices = {
  offerPbrModels: () => offerModels("pbr"),
  offerUsumModels: () => offerModels("usum"),
  followSetting,
  modelTexturesNote,
  // Draws a copy of the record with the newer task, leaving the shared record unchanged.
  renderModelTask(active) {
    const record = current();
    if (record) renderSources({ ...record, active });
  },
} satisfies Partial<Services>;
