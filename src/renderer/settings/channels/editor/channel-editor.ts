/*
 * Holds the state of one channel form and puts its questions to the provider. Each edit passes
 * through change, which drops answers that no longer fit before it stores the new values. Choices
 * and fields that are left also call changed, the owner's sign that something counts now. Tests
 * and model fetches first wait for settled, then read the form, and store an answer only if
 * nothing has overtaken them meanwhile.
 */
import { describeProvider, subscriptionOf, tidyAddress, tidyKey } from "@riziro/shared/providers";
import { atom, type createStore, type PrimitiveAtom } from "jotai";
import { toast } from "../../../lib/toast";
import type { ChannelFormController } from "../../channel-form";
import type { ChannelHome } from "../channel-home";
import { enableFirstModels, mergeFetchedModels, needsKey } from "../form/form-rules";
import { accessFields, withCredentialMode, withProvider, type ChannelFormValues } from "../form/form-values";
import { combineTestResults, isStillTested, planTest } from "./connection-test";
import {
  canAskProvider,
  noAnswer,
  noSignIn,
  wantsModelList,
  type EditorState,
  type TextFieldName,
} from "./editor-state";
import { createProviderRequests } from "./provider-requests";
import { SUBSCRIPTIONS } from "./sign-in";

export type Store = ReturnType<typeof createStore>;

export interface ChannelEditor {
  readonly home: ChannelHome;
  readonly stateAtom: PrimitiveAtom<EditorState>;
  read(): EditorState;
  update(change: Partial<EditorState>): void;
  /** A choice, which counts at once. */
  choose(change: Partial<ChannelFormValues>): void;
  /** Text, which counts when its field is left. */
  type(field: TextFieldName, text: string): void;
  /**
   * Tidies the text of the field being typed in and lets it count; does nothing when there is
   * none.
   */
  leaveField(): void;
  chooseProvider(provider: string): void;
  chooseCredentialMode(mode: ChannelFormValues["credentialMode"]): void;
  cancelSignIn(): void;
  /**
   * Calls made while a fetch is under way share its promise.
   */
  fetchModels(): Promise<void>;
  cancelFetch(): void;
  test(): Promise<void>;
  cancelTest(): void;
  /** Ends what is under way; answers that come later change nothing. */
  end(): void;
}

/** An editor that the settings dialog can ask to save or to give up. */
export interface LeavableEditor extends ChannelEditor, Omit<ChannelFormController, "busy"> {}

interface EditorPorts {
  store: Store;
  home: ChannelHome;
  initial: EditorState;
  /** Something counts now that did not before. */
  changed?(): void;
  /** Resolves when the host knows what the editor shows. */
  settled?(): Promise<void>;
}

/** People see what becomes of their text before it is used. */
const MEANT: Partial<Record<TextFieldName, (text: string) => string>> = {
  baseUrl: tidyAddress,
  agentBaseUrl: tidyAddress,
  apiKey: tidyKey,
};

/** The part of the channel editor that new and saved channels share: the form, and the questions to the provider. */
export function createChannelEditor({ store, home, initial, changed, settled }: EditorPorts): ChannelEditor {
  const stateAtom = atom(initial);
  // Part of each request id, so that requests of two editors do not get in each other's way.
  const editorId = crypto.randomUUID();
  const requests = createProviderRequests<"test" | "models">(home.cancel);
  // Each question remembers the number it began with and gives up when the counter has moved on.
  // If test 3 is running and a change raises the counter to 4, the answer to 3 is dropped.
  let tests = 0;
  let fetches = 0;
  let fetching: Promise<void> | null = null;

  const read = () => store.get(stateAtom);
  const update = (change: Partial<EditorState>) => store.set(stateAtom, (old) => ({ ...old, ...change }));

  function abandonTest(): void {
    tests++;
    requests.cancel("test");
    update({ test: noAnswer });
  }

  // The promise is forgotten too, or the next fetchModels would hand out the abandoned one.
  function abandonFetch(): void {
    fetches++;
    fetching = null;
    requests.cancel("models");
    update({ modelList: noAnswer });
  }

  function change(values: Partial<ChannelFormValues>, typing: TextFieldName | null): void {
    // Compared with the old values before they are replaced; after the update there would be no
    // difference left to find.
    const next = { ...read().values, ...values };
    // Some changes make the answer to an earlier question worthless.
    if (!isStillTested(read().values, next)) abandonTest();
    // What counts is that an access field is named in the change, even if its value stays the
    // same.
    if (accessFields.some((field) => field in values)) abandonFetch();
    update({ values: next, typing });
  }

  function choose(values: Partial<ChannelFormValues>): void {
    // A choice made elsewhere leaves the field that is being typed in as it is.
    change(values, read().typing);
    changed?.();
  }

  async function askForModels(): Promise<void> {
    const current = ++fetches;
    update({ modelList: { isRunning: true, result: null } });
    await settled?.();
    // The form may have changed during the wait. The values are read only after this check, so the
    // request carries the current ones.
    if (current !== fetches) return;
    const { values, saved } = read();
    const { provider, credentialMode, apiProtocol } = values;
    const subscription = subscriptionOf(values);
    // A subscription's models come from its SUBSCRIPTIONS entry, those of other channels from the
    // home. The stored channel's id goes along if there is one.
    const result = await requests
      .run("models", `${editorId}-models-${current}`, async (requestId) =>
        subscription
          ? { success: true, message: "", models: await SUBSCRIPTIONS[subscription].models() }
          : home.fetchModels({
              requestId,
              provider,
              baseUrl: values.baseUrl.trim(),
              apiKey: values.apiKey.trim(),
              ...(saved && { channelId: saved.channel.id }),
              ...(describeProvider(provider)?.hasApiChoice && credentialMode === "api-key" && { apiProtocol }),
            }),
      )
      .catch((error: unknown) => {
        console.error("[模型配置表单] 获取模型失败:", error);
        // A rejection becomes a result of the usual shape, so the steps below need no case of
        // their own for it.
        return { success: false, message: "获取模型失败，请重试", models: [] };
      });
    // An overtaken fetch must stop here, or it would clear the promise of its successor.
    if (current !== fetches) return;
    fetching = null;
    update({ modelList: { isRunning: false, result } });
    // The models are read again, because some may have been changed while the answer was awaited.
    const merged = mergeFetchedModels(read().values.models, result, subscription ? "builtin-catalog" : "fetched");
    if (result.success) choose({ models: enableFirstModels(merged) });
  }

  // Set while a fetch runs and null otherwise, so a new one starts only when none is under way.
  const fetchModels = () => (fetching ??= askForModels());

  /**
   * Where no key is needed, the models show by themselves. A key is never sent before the user asks for something: the
   * address beside it may still be that of another provider.
   */
  function readOpenModels(): void {
    if (!needsKey(read().values) && wantsModelList(read())) void fetchModels();
  }

  async function test(): Promise<void> {
    if (!canAskProvider(read())) return;
    // Ends an earlier test and raises the counter, so the number must be taken afterwards. The
    // first test of an untouched form gets number 1, and its plain chat request an id that ends in
    // "-test-1-chat".
    abandonTest();
    const current = tests;
    update({ test: { isRunning: true, result: null } });
    await settled?.();
    if (current !== tests) return;
    const { values, saved } = read();
    const runs = planTest(values);
    const channel = saved && { channelId: saved.channel.id };
    const result = await Promise.all(
      runs.map(({ runtime, probe }) =>
        requests.run("test", `${editorId}-test-${current}-${runtime ?? "chat"}`, (requestId) =>
          home.test({ requestId, ...probe, ...channel }),
        ),
      ),
    ).then(
      (results) => combineTestResults(runs, results),
      () => {
        // Promise.all rejects with the first failure while other runs may still be going, so these
        // are cancelled.
        requests.cancel("test");
        return { success: false, message: "测试请求失败" };
      },
    );
    if (current === tests) update({ test: { isRunning: false, result } });
  }

  /** To another way of reaching a provider. */
  function move(values: ChannelFormValues): void {
    // Provider and mode stay fixed during a sign-in, which cancelSignIn looks up by the current
    // values.
    if (read().signIn.isRunning) return;
    change(values, null);
    update({ signIn: noSignIn });
    changed?.();
    readOpenModels();
  }

  function cancelSignIn(): void {
    const subscription = subscriptionOf(read().values);
    if (subscription && read().signIn.isRunning) SUBSCRIPTIONS[subscription].cancel().catch(() => {});
  }

  return {
    home,
    stateAtom,
    read,
    update,
    choose,
    // Does not call changed: the text is in the state at once but counts only after leaveField.
    type: (field, text) => change({ [field]: text }, field),
    leaveField() {
      const field = read().typing;
      if (field === null) return;
      const typed = read().values[field];
      // Fields without an entry in MEANT, such as the name, stay as typed.
      const meant = MEANT[field]?.(typed) ?? typed;
      // Tidied text goes through change as well, so that outdated answers are dropped. When
      // changed is called, the state already holds the final text and no field being typed in.
      if (meant !== typed) change({ [field]: meant }, field);
      update({ typing: null });
      changed?.();
      if (field === "baseUrl") readOpenModels();
    },
    chooseProvider(provider) {
      const { saved, values } = read();
      // A saved channel cannot be turned into one of another provider that always needs a login.
      // The person gets a hint and the form stays as it was.
      if (describeProvider(provider)?.login === "always" && saved && saved.channel.provider !== provider) {
        return void toast.info("请新建 ChatGPT 订阅渠道并完成授权");
      }
      move(withProvider(values, provider));
    },
    chooseCredentialMode(mode) {
      const { saved, values } = read();
      // Signing in is likewise refused to a saved channel whose provider has been switched in the
      // form.
      if (mode === "oauth" && saved && saved.channel.provider !== values.provider) {
        return void toast.info("请新建 xAI 订阅渠道并完成授权");
      }
      move(withCredentialMode(values, mode, saved?.values));
    },
    cancelSignIn,
    fetchModels,
    // Unlike abandonFetch, this leaves the counter alone, so the outcome of the cancelled request
    // still arrives and ends the running state.
    cancelFetch: () => requests.cancel("models"),
    test,
    cancelTest: () => requests.cancel("test"),
    end() {
      // Both counters move before anything is cancelled, so that answers set free by the
      // cancelling are already outdated.
      tests++;
      fetches++;
      cancelSignIn();
      requests.cancel("test");
      requests.cancel("models");
    },
  };
}
