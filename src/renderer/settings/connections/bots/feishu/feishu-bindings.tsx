/*
 * Lists the chats bound to Feishu bots, groups apart from direct chats, and lets each be moved or
 * unbound. followHost reads the list into an atom outside the component, and a failed read leaves
 * there what was read last. Moves and removals both go through change(), one at a time, and patch
 * the atom after the host agrees instead of reading everything again. Rows are disabled during a
 * read or a change and after a failed read, so nobody acts on a list that may be old.
 */
import type { BotPlaces, ImBindingUpdate, ImChatBinding } from "@riziro/shared/messages";
import { atom, useAtom, useAtomValue } from "jotai";
import { RefreshCw, Unlink } from "lucide-react";
import { useEffect, useRef, useState } from "react";
import { desktopAPI } from "../../../../lib/desktop-api";
import { followHost } from "../../../../lib/follow-host";
import { toast } from "../../../../lib/toast";
import { coreTargetStateAtom } from "../../../../state/core-target/core-target-atoms";
import { Confirmation } from "../../../../ui/confirmation";
import { Button } from "../../../../ui/button";
import { IconButton } from "../../../../ui/icon-button";
import { SettingGroup } from "../../../../ui/setting-group";
import { SettingRow } from "../../../../ui/setting-row";
import { StatusNotice } from "../../../../ui/status-notice";
import { BindingPlace } from "../binding-place";
import { useBotPlaces } from "../use-bot-places";
import { usePlatformBots } from "../use-platform-bots";

/** Outlives the panel, which shows at once what it showed last. */
const bindingsAtom = atom<ImChatBinding[]>([]);

/** Several bots can be in one chat. */
const keyOf = ({ botId, chatId }: ImChatBinding) => `${botId} ${chatId}`;

/** Which chat goes on with which session, and where. */
export function FeishuBindings() {
  const [bindings, setBindings] = useAtom(bindingsAtom);
  const [isLoading, setIsLoading] = useState(true);
  const [error, setError] = useState("");
  const [isBusy, setIsBusy] = useState(false);
  // Undefined until the bots are known. The effect below depends on it, so each change, from
  // undefined to false too, ends the current following and begins a new one with a fresh read.
  const isConnected = usePlatformBots("feishu").value?.bots.some(({ status }) => status === "connected");

  const places = useBotPlaces();
  // Carries the reload function out of the effect to the refresh button. Until followHost has
  // handed one over, calling it does nothing.
  const again = useRef(() => {});
  // Only take() or failed() ends the loading state that is set here. The places are read too, as
  // the rows offer them as targets.
  function load(): void {
    setIsLoading(true);
    again.current();
    places.reload();
  }
  useEffect(
    () =>
      followHost<ImChatBinding[]>({
        name: "飞书绑定",
        load: () => desktopAPI.listBotBindings("feishu"),
        // Listens to no event of the host and just keeps the reload function, so there is nothing
        // to undo in the returned function. New bindings therefore appear after a refresh or when
        // the effect runs again.
        subscribe(_, reload) {
          again.current = reload;
          return () => {};
        },
        take(value) {
          setBindings(value);
          setError("");
          setIsLoading(false);
        },
        // The bindings are left as they are. The error text keeps the rows disabled until a later
        // read succeeds and clears it.
        failed() {
          setError("获取绑定列表失败，保留上次读取结果。请刷新重试。");
          setIsLoading(false);
        },
      }),
    // With the first bot that connects, chats come.
    [setBindings, isConnected],
  );

  // Runs one change and reports it. A rejection is turned into null and so ends like a refusal by
  // null or false: taken() is not called, the list stays as it was, and the second text is shown.
  // The first text is the one for success.
  async function change<Answer>(
    work: () => Promise<Answer | null | false>,
    taken: (answer: Answer) => void,
    texts: string[],
  ) {
    // A call made during another change is dropped, not queued.
    if (isBusy) return;
    setIsBusy(true);
    const answer = await work().catch((failure: unknown) => {
      console.error("[飞书绑定] 更改失败:", failure);
      return null;
    });
    setIsBusy(false);
    if (!answer) return void toast.error(texts[1]);
    taken(answer);
    toast.success(texts[0]);
  }
  // The host's answer takes the place of the row with the same bot and chat, so the order stays.
  // Two bots in chat "c1" have the keys "b1 c1" and "b2 c1", and changing one leaves the other
  // alone.
  const update = (input: ImBindingUpdate) =>
    void change(
      () => desktopAPI.updateBotBinding("feishu", input),
      (next) => setBindings((list) => list.map((one) => (keyOf(one) === keyOf(next) ? next : one))),
      ["绑定已更新", "更新绑定失败，保留原绑定。请重新选择以重试。"],
    );
  // The answer serves only as a sign of success here; the row to drop is found by the binding that
  // was passed in.
  const remove = (binding: ImChatBinding) =>
    void change(
      () => desktopAPI.removeBotBinding("feishu", binding.chatId, binding.botId),
      () => setBindings((list) => list.filter((one) => keyOf(one) !== keyOf(binding))),
      ["绑定已解除", "解除绑定失败，绑定已保留。请重试。"],
    );

  // Whatever is not a group counts as a direct chat, so no binding can fall out of both lists.
  const groups = [
    ["群聊", bindings.filter(({ chatType }) => chatType === "group")],
    ["单聊", bindings.filter(({ chatType }) => chatType !== "group")],
  ] as const;
  return (
    <SettingGroup
      title="绑定管理"
      description="查看和管理飞书聊天与 Riziro 工作区/会话的绑定关系"
      actions={
        <Button icon={<RefreshCw />} isBusy={isLoading} onClick={load}>
          刷新
        </Button>
      }
    >
      {error && <StatusNotice message={error} isLoading={isLoading} onRetry={load} />}
      {bindings.length === 0 && isLoading && <StatusNotice isLoading message="正在读取飞书绑定…" />}
      {bindings.length === 0 && !isLoading && !error && (
        <p className="px-4 py-3 text-control text-muted-foreground">
          暂无活跃绑定。启动 Bridge 后在飞书中发消息即可自动创建绑定。
        </p>
      )}
      {groups.map(
        ([kind, listed]) =>
          listed.length > 0 && (
            <div key={kind} className="divide-y divide-border">
              <p className="px-4 pt-3 pb-1 text-caption text-muted-foreground">
                {kind} ({listed.length})
              </p>
              {listed.map((binding) => (
                <BindingRow
                  key={keyOf(binding)}
                  binding={binding}
                  places={places}
                  disabled={isBusy || isLoading || error !== ""}
                  onUpdate={update}
                  onRemove={remove}
                />
              ))}
            </div>
          ),
      )}
    </SettingGroup>
  );
}

interface BindingRowProps {
  binding: ImChatBinding;
  places: BotPlaces;
  disabled: boolean;
  onUpdate(input: ImBindingUpdate): void;
  onRemove(binding: ImChatBinding): void;
}

function BindingRow({ binding, places, disabled, onUpdate, onRemove }: BindingRowProps) {
  const { chatType, groupName, userName, coreId, createdAt } = binding;
  const isGroup = chatType === "group";
  const name = isGroup ? groupName || "未知群组" : userName || "单聊";
  // Only remote targets are looked through. A coreId without a target there is shown as a removed
  // core, and a binding without coreId gets no such text at all.
  const core = useAtomValue(coreTargetStateAtom).targets.find((one) => one.kind === "remote" && one.coreId === coreId);
  const elsewhere = coreId ? ` · 会话在「${core?.name ?? "已移除的内核"}」上` : "";
  const [isAsking, setIsAsking] = useState(false);
  const date = createdAt ? ` · ${new Date(createdAt).toLocaleDateString("zh-CN")}` : "";
  return (
    <SettingRow label={name} description={`${isGroup ? "群聊" : "私聊"}${elsewhere}${date}`}>
      <BindingPlace binding={binding} name={name} places={places} disabled={disabled} onUpdate={onUpdate} />
      <IconButton
        label={`解除${name}绑定`}
        tooltip="解除绑定"
        tone="danger"
        icon={<Unlink />}
        disabled={disabled}
        onClick={() => setIsAsking(true)}
      />
      <Confirmation
        isOpen={isAsking}
        title="解除绑定"
        description={`确定要解除「${name}」的飞书聊天绑定吗？解除后下次在飞书发消息会自动创建新绑定。`}
        confirmLabel="确认解除"
        onConfirm={() => {
          // The question closes before the removal has finished; how it went is told by a toast,
          // and a failure leaves the row in place.
          setIsAsking(false);
          onRemove(binding);
        }}
        onCancel={() => setIsAsking(false)}
      />
    </SettingRow>
  );
}
