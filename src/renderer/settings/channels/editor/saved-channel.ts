/*
 * Keeps the form of a stored channel and the host's copy in step. Edits pass through a queue into
 * one save that sends just the differences, and the host's answer is merged back under whatever
 * was typed meanwhile. Changes that arrive in the channel list from elsewhere are merged the same
 * way. The state's saved part is the common base for both, so it has to move together with the
 * form's values. Holding, discarding and flushing decide when the queue may run, and end has to be
 * called to drop the list subscription and the window listener.
 */
import type { Channel } from "@riziro/shared/messages";
import { isChannelAgentUsable, subscriptionOf } from "@riziro/shared/providers";
import { toast } from "../../../lib/toast";
import { showChannelAtom } from "../../../state/channels/channel-list";
import { createLatestValueQueue } from "../../../lib/latest-value-queue";
import { channelHomeAtom } from "../channel-home";
import { changesBetween, rebased, valuesOf, type ChannelFormValues } from "../form/form-values";
import { createChannelEditor, type LeavableEditor, type Store } from "./channel-editor";
import { describeObstacle, initialState, settledValues } from "./editor-state";
import { signIn, SUBSCRIPTIONS } from "./sign-in";

interface SavedChannelEditor extends LeavableEditor {
  signIn(): Promise<void>;
  signOut(): Promise<void>;
}

/** Saves every change of a channel by itself, as soon as it counts and the form passes the rules. */
export function createSavedChannelEditor(store: Store, channel: Channel): SavedChannelEditor {
  const home = store.get(channelHomeAtom);
  const queue = createLatestValueQueue<void>(saveChanges);
  const editor = createChannelEditor({
    store,
    home,
    initial: initialState(valuesOf(channel), { channel, values: valuesOf(channel) }),
    changed: () => void save(),
    // A failed save resolves here too; its reason is left in the state's save.error.
    settled: () => queue.flush().catch(() => {}),
  });
  // A save may outlast the view. From then on its failure is told by a toast, as no form is there
  // to show it.
  let hasEnded = false;
  let isHeld = false;
  // What the agents' defaults were last told. It moves only after a successful call, so a failed
  // one is tried again after the next save.
  let isKnownAsUsable = isChannelAgentUsable(channel);

  async function saveChanges(): Promise<void> {
    // As it stands now: while this waited, somebody else may have changed the channel too.
    const values = settledValues(editor.read());
    const saved = editor.read().saved!;
    const changes = changesBetween(saved.values, values);
    // An edit that was taken back leaves nothing to send, and the error of an earlier save no
    // longer applies.
    if (!changes) return editor.update({ save: { ...editor.read().save, error: null } });

    editor.update({ save: { ...editor.read().save, isRunning: true, error: null } });
    try {
      // The values are those read before the request, so edits made during the wait can be told
      // apart from what was sent.
      take(await home.update(saved.channel.id, changes), values);
    } catch (error) {
      const { message } = error as Error;
      editor.update({ save: { ...editor.read().save, isRunning: false, error: message } });
      if (hasEnded) toast.error(`渠道「${saved.channel.name}」的更改没能保存`, { description: message });
      // Thrown on so that flush rejects and save answers false.
      throw error;
    }
    // Outside the try: the channel is saved by now, and trouble with the agents' defaults must not
    // make it look unsaved.
    await tellAgents();
  }

  /** `sent` is what the form held when the host was told of it. */
  function take(updated: Channel, sent: ChannelFormValues): void {
    const { save } = editor.read();
    adopt(updated, sent);
    editor.update({ save: { isRunning: false, error: null, count: save.count + 1 } });
    store.set(showChannelAtom, updated, home.listAtom);
  }

  // Fields still equal to begunFrom take the host's value, others keep the user's. With "sk-new"
  // sent and "" returned, an untouched key field becomes "", while a key typed since then stays.
  function adopt(newer: Channel, begunFrom: ChannelFormValues): void {
    const values = valuesOf(newer);
    editor.update({ saved: { channel: newer, values }, values: rebased(editor.read().values, begunFrom, values) });
  }

  /** Another window, an agent or the provider's list has changed the channel meanwhile. */
  function follow(): void {
    const { saved } = editor.read();
    const newer = store.get(home.listAtom)?.find(({ id }) => id === channel.id);
    // The list also changes through the editor's own saves. take adopts first and updates the list
    // afterwards, so such a copy is no newer and is skipped.
    if (newer && newer.updatedAt > saved!.channel.updatedAt) adopt(newer, saved!.values);
  }
  const stopFollowing = store.sub(home.listAtom, follow);

  async function tellAgents(): Promise<void> {
    const { channel: updated } = editor.read().saved!;
    const isUsable = isChannelAgentUsable(updated);
    if (isUsable === isKnownAsUsable) return;
    try {
      await home.usabilityChanged(updated, isUsable);
      isKnownAsUsable = isUsable;
    } catch {
      toast.error("渠道已保存，但 Agent 默认配置更新失败");
    }
  }

  /** True when nothing is left to save. */
  async function save(): Promise<boolean> {
    if (isHeld) return false;
    // The rules are checked on settled values, without text still being typed. A save already
    // waiting is dropped too, as it would read the same refused values when its turn came.
    if (describeObstacle(editor.read(), settledValues(editor.read()))) {
      queue.cancel();
      return false;
    }
    queue.replace();
    return queue.flush().then(
      () => true,
      () => false,
    );
  }

  // Goes past the queue and the hold and takes the raw values, since no later moment to finish
  // typing will come.
  function saveBeforeClosing(): void {
    const { saved, values } = editor.read();
    const changes = changesBetween(saved!.values, values);
    if (!changes || describeObstacle(editor.read(), values)) return;
    // Sent before this returns, so that the host has it before the window is gone.
    home.update(saved!.channel.id, changes).catch(() => {});
  }
  window.addEventListener("riziro:closing", saveBeforeClosing);

  return {
    ...editor,
    async signIn() {
      // No older save may land after the login.
      await queue.flush().catch(() => {});
      const updated = await signIn(editor, channel.id);
      if (!updated) return;
      // Passing the channel's own values as the base moves nothing in the form, so edits that
      // differ from it survive and the save below sends them.
      take(updated, valuesOf(updated));
      toast.success(SUBSCRIPTIONS[subscriptionOf(updated)!].success);
      await save();
    },
    async signOut() {
      // The base is read after the host has answered, so a change followed meanwhile is included.
      // A failure is left to the caller.
      take(await home.update(channel.id, { apiKey: null }), editor.read().saved!.values);
    },
    // While held the text stays in its typing state, so it is neither counted nor saved.
    leaveField: () => isHeld || editor.leaveField(),
    hold(held) {
      isHeld = held;
      if (!held) void save();
    },
    async flush() {
      isHeld = false;
      // Calls the inner leaveField, so text left in its field is part of this save.
      editor.leaveField();
      const isSaved = await save();
      if (isSaved) return true;
      const state = editor.read();
      const reason = describeObstacle(state, state.values) ?? state.save.error;
      toast.warning(reason ?? "渠道保存失败，请重试", { id: "channel-validation" });
      return false;
    },
    discard() {
      // Cancelled before the values go back, so that a waiting save does not run for edits just
      // given up.
      queue.cancel();
      const { saved, save: lastSave } = editor.read();
      editor.update({ values: saved!.values, typing: null, save: { ...lastSave, error: null } });
    },
    end() {
      hasEnded = true;
      stopFollowing();
      window.removeEventListener("riziro:closing", saveBeforeClosing);
      editor.end();
    },
  };
}
