import { attachmentsIn, draftTrayOf } from "../../../attachments";
import { toast } from "../../../lib/toast";
import { chatDraftsAtom, markCore, type Store } from "../../../state";
import { draftAtomOf, putBack } from "../../composer/draft";
import { returnOnce, whileFilesArrive, whileHeldHere } from "../../composer/held-here";
import { isSameModel } from "../../models/model-options";
import { modelOf } from "../model-state";
import { sendChatMessage } from "./send-message";
import { knowsWhatGoesAlong } from "./what-goes-along";

/** Conversations whose question waits for its files, or for what else goes along. */
const waiting = new Set<string>();

/** Sends the text with the draft's files. What cannot go returns to the composer. */
export async function sendDraft(store: Store, conversationId: string, text: string): Promise<void> {
  const words = { text };
  const giveBack = () => returnOnce(words, () => putBack(store, draftAtomOf(chatDraftsAtom, conversationId), text));
  if (waiting.has(conversationId)) return giveBack();
  const tray = draftTrayOf(conversationId);
  // Mostly nothing is waited for, and the question shows in the frame of the key press.
  const arrival = tray.arrival();
  const isComplete = async () =>
    (!arrival || (await whileFilesArrive(words, giveBack, arrival))) &&
    (await whileHeldHere(words, giveBack, knowsWhatGoesAlong(store)));
  if (!(await staysAsMeant(store, conversationId, isComplete()))) return giveBack();

  const taken = tray.entries().filter(({ attachment }) => attachment);
  tray.update((entries) => entries.filter((entry) => !taken.includes(entry)));
  if (await sendChatMessage(store, conversationId, { text, attachments: attachmentsIn(taken) })) return;
  tray.update((entries) => [...taken, ...entries]);
  giveBack();
}

/** Answers whether the question can still go as it was meant: with all its files, to the same model. */
async function staysAsMeant(store: Store, conversationId: string, completion: Promise<unknown>): Promise<boolean> {
  const model = modelOf(store, conversationId);
  const isSameCore = markCore(store);
  waiting.add(conversationId);
  const isComplete = await completion;
  waiting.delete(conversationId);

  if (!isComplete || !isSameCore()) return false;
  if (!model || isSameModel(modelOf(store, conversationId), model)) return true;
  toast.error("模型配置已变化，请重新发送");
  return false;
}
