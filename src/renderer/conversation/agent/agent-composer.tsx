/*
 * Puts together what stands below an agent session's messages: banners for waiting requests, the
 * goal, running work, and the composer with its tools. Text from the editor and from a suggestion
 * card goes through one `send`, which gives it to a waiting request or sends it as a message.
 * Recognised handwriting, by contrast, is inserted into the draft and not sent. The binding's
 * `status` decides whether writing is possible and which placeholder is shown. Most actions end in
 * `focus`, so that the person can go on typing.
 */
import { isCoreSessionId } from "@riziro/shared/core-target";
import type { AgentSessionRecord } from "@riziro/shared/sessions";
import { useAtomValue, useStore } from "jotai";
import { useRef, type KeyboardEvent } from "react";
import { AttachButton, attachFolder, AttachmentTiles, uploadFolder, useTrayEntries } from "../../attachments";
import { useVoiceInputEnabled, VoiceInputButton } from "../../controls/voice-input-button";
import { useAction } from "../../lib/use-action";
import { chooseFolder } from "../../state";
import { agentDraftsAtom, agentStateOf, useHasContextUsage } from "../../state/agents";
import { useShortcut } from "../../state/keys";
import { useAppSetting } from "../../state/settings/app-settings";
import { keepClear } from "../../ui/kept-clear";
import { Composer, type ComposerHandle } from "../composer/composer";
import { useDraft } from "../composer/draft";
import { useShownTools } from "../composer/toolbar/shown-tools";
import { returnIfEarly, useAnswerInWords } from "./banners/answer-in-words";
import { focusBanner } from "./banners/banner-frame";
import { RequestBanners } from "./banners/request-banners";
import { useBinding, type BindingStatus } from "./binding";
import { BindingNotice } from "./binding-notice";
import { ContextMeter } from "./context/context-meter";
import { ModelEffortSelector } from "./controls/model-effort-selector";
import { effectivePermissionMode, PermissionModeSelector } from "./controls/permission-mode-selector";
import { PresetSelector } from "./controls/preset-selector";
import { AgentRuntimeChooser } from "./controls/runtime-chooser";
import { useSessionPresets } from "./controls/session-presets";
import { mentionFolder } from "./mentions/drop-mentions";
import { useQuotePreview } from "./mentions/quote-preview";
import { useChips } from "./mentions/use-chips";
import { SessionGoal } from "./goal/goal-bar";
import { GoalProposalBanner } from "./goal/proposal-banner";
import { TaskGraphButton } from "./graph/task-graph-sheet";
import { useTaskGraphSummary } from "./graph/use-task-graph";
import { SessionHandoffCard } from "./handoff/handoff-card";
import { PenInkOverlay } from "./pen/pen-ink-overlay";
import { BackgroundWork } from "./processes/background-work";
import { SessionQueue } from "./queue/session-queue";
import { agentTrayOf } from "./sending/agent-message";
import { sendDraft } from "./sending/send-draft";
import { stopAgentRun } from "./sending/stop-run";
import { SuggestionCard } from "./suggestion-card";
import { WorkerStrip } from "./workers/worker-strip";
import { useTurnSuggestion } from "./turn-suggestion";

interface AgentComposerProps {
  session: AgentSessionRecord;
  /**
   * Held by the caller, because the model chooser is opened from more places than its own button:
   * the binding notice below and an action of the timeline ask for it too.
   */
  isChoosingModel: boolean;
  onChoosingModel(isChoosing: boolean): void;
}

/** What stands under a session's messages: what its turn waits for, and the place to write. */
export function AgentComposerStack({ session, isChoosingModel, onChoosingModel }: AgentComposerProps) {
  const { id: sessionId } = session;
  const store = useStore();
  const state = agentStateOf(sessionId);
  const isBusy = useAtomValue(state.isBusy);
  const { stopping, isCompacting, backgroundWaiting } = useAtomValue(state.stream);
  // `undefined` means that the binding is still loading. The editor stays enabled then, while the
  // queue, the context meter and the suggestion are told "ok" only for a settled, usable binding.
  const { status } = useBinding(sessionId);
  const hasContextUsage = useHasContextUsage(sessionId);
  const plan = useTaskGraphSummary(sessionId);
  const presets = useSessionPresets(session);
  const presetMode = presets.current?.permissionMode;
  // Plan mode wins over what the session and its preset say. Outside it, the mode is worked out
  // from both of them.
  const mode = useAtomValue(state.planMode) ? "plan" : effectivePermissionMode(session, presetMode);
  const sendWithCmdEnter = useAppSetting("sendWithCmdEnter");
  const composer = useRef<ComposerHandle>(null);
  const draft = useDraft(agentDraftsAtom, sessionId);
  const chips = useChips(session, composer);
  const quotePreview = useQuotePreview(draft);
  const suggestion = useTurnSuggestion(sessionId, draft, status === "ok");
  const answer = useAnswerInWords(sessionId, draft);
  const tray = agentTrayOf(sessionId);
  const hasAttachments = useTrayEntries(tray).length > 0;

  // Words go to a waiting request when `isMeant` accepts them, and otherwise become a message.
  // `returnIfEarly` is evaluated before `sendDraft` starts, so it sees the requests as they are at
  // the moment of sending. For example, a "可以" begun before a plan's request appeared is not sent,
  // but comes back to the draft.
  function send(text: string): void {
    if (answer?.isMeant(text)) answer.send(text);
    else void sendDraft(store, sessionId, text, returnIfEarly(store, sessionId, draft, text));
  }

  // Waits for the next frame, when the click or key that led here has been handled. The ref is
  // read then and not now, so a composer that has gone meanwhile is passed over.
  const focus = () => requestAnimationFrame(() => composer.current?.focus());
  const stop = () => void stopAgentRun(store, sessionId);
  // With nothing left to stop the key would delete what is being written.
  useShortcut("stop-generation", () => isBusy && stop());

  // Takes chosen and pasted files alike. They wait in the session's tray until a message or an
  // answer takes them along.
  function attach(files: File[]): void {
    tray.add(files);
    focus();
  }

  const askForFolder = useAction("文件夹没能附加", async () => {
    const folder = await chooseFolder(store, { title: "附加文件夹" });
    if (folder) {
      // Attaching comes before mentioning: if it fails, the draft gets no mention of a folder that
      // the session does not have. When no folder was chosen, both are skipped and the focus still
      // returns to the text.
      await attachFolder(sessionId, folder);
      mentionFolder(store, sessionId)(folder);
    }
    focus();
  });

  // Does the same for a folder that has to be uploaded to the session first. It is offered only
  // where `isCoreSessionId` holds; for other sessions the attach button gets `undefined` in its
  // place.
  const takeFolderThere = useAction("文件夹没有上传", async () => {
    const folder = await uploadFolder({ to: { sessionId } });
    if (folder) mentionFolder(store, sessionId)(folder);
    focus();
  });

  // Escape in the editor moves the focus up to a banner. While an input method is composing,
  // Escape belongs to it, and a held key counts once. `focusBanner` must stay last in the
  // condition: it is called for its effect, and its result tells whether there was a banner, so
  // without one the key keeps its default.
  function leadToBanner(event: KeyboardEvent): void {
    const isInEditor = (event.target as Element).matches("[data-riziro-navigation-home]");
    if (event.key === "Escape" && isInEditor && !event.nativeEvent.isComposing && !event.repeat && focusBanner())
      event.preventDefault();
  }

  const isVoiceEnabled = useVoiceInputEnabled();
  // Shared by the selectors in the toolbar: after a choice the focus goes back to the text.
  const control = { session, onChosen: focus };
  // The entries are keyed by tool. Some may be falsy: `speech` when voice input is off, `graph`
  // without a plan, and `context-usage` without usage to show.
  const tools = useShownTools("agent", {
    model: (
      <ModelEffortSelector
        {...control}
        presetEffort={presets.current?.effort}
        isOpen={isChoosingModel}
        onOpenChange={onChoosingModel}
      />
    ),
    runtime: <AgentRuntimeChooser {...control} />,
    "permission-mode": <PermissionModeSelector {...control} mode={mode} presetMode={presetMode} />,
    preset: <PresetSelector {...control} presets={presets} />,
    speech: isVoiceEnabled && <VoiceInputButton />,
    attach: (
      <AttachButton
        onFiles={attach}
        onAskForFolder={askForFolder.run}
        onUploadFolder={isCoreSessionId(sessionId) ? takeFolderThere.run : undefined}
      />
    ),
    graph: plan && <TaskGraphButton sessionId={sessionId} summary={plan} />,
    "context-usage": hasContextUsage && (
      <ContextMeter
        channelId={session.channelId}
        key={sessionId}
        sessionId={sessionId}
        canSend={status === "ok"}
        onChosen={focus}
      />
    ),
  });

  // The two key handlers run in different phases. The suggestion sees a key in the capture phase,
  // before the editor does, and `leadToBanner` sees it when it bubbles up, after the editor.
  return (
    <div
      ref={keepClear}
      {...quotePreview.listeners}
      onKeyDownCapture={suggestion.onKeyDown}
      onKeyDown={leadToBanner}
      className="group/stack flex max-h-[85%] shrink-0 flex-col low:max-h-[92%]"
    >
      <RequestBanners sessionId={sessionId} onRequestStop={stop} />
      <GoalProposalBanner sessionId={sessionId} />
      <SessionGoal sessionId={sessionId} />
      <WorkerStrip sessionId={sessionId} />
      <BackgroundWork sessionId={sessionId} />
      <Composer
        ref={composer}
        mode="agent"
        draft={draft}
        chips={chips.rules}
        placeholder={
          isCompacting
            ? "正在压缩上下文，完成后可继续对话..."
            : (answer?.placeholder ?? suggestion.placeholder ?? placeholderOf(status, sendWithCmdEnter))
        }
        isDisabled={status !== undefined && status !== "ok"}
        isPlanning={mode === "plan"}
        tools={tools}
        isReplying={isBusy}
        isStopping={stopping}
        stopEffect={backgroundWaiting ? "停止后台任务" : undefined}
        canQueue
        onSend={send}
        onStop={stop}
        hasAttachments={hasAttachments}
        onPasteFiles={attach}
        onPasteLongText={tray.addText}
      >
        <PenInkOverlay
          onText={(text) => {
            // At the caret's place in the composer is where recognised text is wanted for
            // correction, so it takes this way and not `send`.
            composer.current?.insertText(text);
            focus();
          }}
        />
        <BindingNotice sessionId={sessionId} onSelectModel={() => onChoosingModel(true)} />
        <SessionHandoffCard sessionId={sessionId} />
        <SessionQueue sessionId={sessionId} canSend={status === "ok"} onTaken={focus} />
        <SuggestionCard
          suggestion={suggestion.suggestion}
          draft={draft}
          onSend={(text) => {
            // The suggestion is dismissed before its text is sent. From there the text is treated
            // like typed words, so it too can answer a waiting request.
            suggestion.dismiss();
            send(text);
            focus();
          }}
          onDismiss={() => {
            suggestion.dismiss();
            focus();
          }}
        />
        <AttachmentTiles tray={tray} onRemoved={focus} onTakeText={(text) => composer.current?.insertText(text)} />
      </Composer>
      {chips.list}
      {quotePreview.panel}
    </div>
  );
}

/**
 * There is no default case: with strict null checks, a status added to `BindingStatus` without a
 * text here fails to compile. "ok" is the one status that explains the keys; the others say why
 * nothing can be sent.
 */
function placeholderOf(status: BindingStatus | undefined, sendWithCmdEnter: boolean | undefined): string {
  switch (status) {
    case "ok":
      // An unset preference counts as false, so the text for plain Enter is shown until the
      // settings are known.
      return sendWithCmdEnter
        ? "输入消息... (⌘/Ctrl+Enter 发送，Enter 换行，@ 引用文件，/ 调用 Skill，# 调用 MCP，& 引用会话)"
        : "输入消息... (Enter 发送，Shift+Enter 换行，@ 引用文件，/ 调用 Skill，# 调用 MCP，& 引用会话)";
    case undefined:
      return "正在加载渠道...";
    case "unbound":
      return "请先在设置中选择 Agent 供应商";
    case "channels_unreadable":
      return "模型渠道的配置无法读取，暂时不能发送";
    case "channel_missing":
    // A missing and a disabled channel share one text, since the person does the same about both:
    // choose another model.
    case "channel_disabled":
      return "该会话绑定的渠道已失效，请重新选择模型";
    case "model_unavailable":
      return "该会话绑定的模型不可用，请重新选择模型";
  }
}
