/**
 * What pages ask, as it goes to a Core and comes back. A Core keeps to a protocol that other programs speak as well: nothing
 * that pages and this desktop agree on between them reaches it by the way. So each request says here what goes along.
 */
import type { ServedName } from "@riziro/shared/messages";
import { chatForms } from "./chat";
import { domainForms } from "./domains";
import type { WireForms } from "./form";
import { goalForms } from "./goals";
import { planForms } from "./plans";
import { resourceForms } from "./resources";
import { sessionForms } from "./sessions";

export const wireForms: WireForms<ServedName> = {
  ...chatForms,
  ...domainForms,
  ...goalForms,
  ...planForms,
  ...resourceForms,
  ...sessionForms,
};
export { answersList, callFor, type CoreCall, type Operation } from "./calls";
