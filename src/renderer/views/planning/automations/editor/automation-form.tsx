/*
 * Edits one automation and saves it by itself once it can be stored. AutomationFormView turns the
 * editor atom into a starting draft, StoredAutomation handles ids that are not in the list, and
 * AutomationForm does the work. There, written holds what was typed and base what the host is
 * known to have; their difference decides whether to save. Changes from elsewhere are merged into
 * both. The first save creates the automation, and later ones update it by the id kept in a ref.
 */
import type { Automation } from "@riziro/shared/messages";
import { atom, useAtom, useAtomValue, useSetAtom, useStore } from "jotai";
import { ArrowLeft, CalendarClock, Play } from "lucide-react";
import { useEffect, useRef, useState } from "react";
import { desktopAPI } from "../../../../lib/desktop-api";
import { failureText } from "../../../../lib/failure-text";
import { toast } from "../../../../lib/toast";
import { useAction } from "../../../../lib/use-action";
import { useOnLeaving } from "../../../../lib/use-on-leaving";
import { UnsavedEditsGuard } from "../../../../controls/unsaved-edits-guard";
import { MarkdownRichEditor } from "../../../../markdown-editor";
import { agentDefaultsAtom, agentSessionsByIdAtom, currentWorkspaceIdAtom } from "../../../../state/agents";
import { automationEditorAtom, automationsAtom } from "../../../../state/automations";
import { connectionAtom, ownerAtom } from "../../../../state/core-target/core-target-atoms";
import { useLastSave } from "../../../../state/core-target/leave-target";
import { leaveEditsAtom } from "../../../../state/main-view/unsaved-edits";
import { todayAtom } from "../../../../state/planning/today";
import { Button } from "../../../../ui/button";
import { EmptyState } from "../../../../ui/empty-state";
import { Field } from "../../../../ui/field";
import { SavedAsTyped } from "../../../../ui/saving-keys";
import { Switch } from "../../../../ui/switch";
import { TextField } from "../../../../ui/text-field";
import { formatPlanDateLabel } from "../../plan-date";
import { useSelfSaving } from "../../use-self-saving";
import { runNow } from "../run-now";
import { PendingTriggerList, RunHistory } from "./automation-runs";
import {
  automationDraftSnapshot,
  buildAutomationCreateInput,
  buildAutomationUpdateInput,
  canBeStored,
  missingParts,
  newAutomationDraft,
  normalizeAutomationDraft,
  storedPart,
  withAgentOf,
  withForeignChanges,
  wouldStartAtOnce,
  type AutomationDraft,
} from "./draft";
import { ExecutionFields } from "./execution-fields";
import { AutomationSaveStatus, type SaveState } from "./save-status";
import { ScheduleFields } from "./schedule-fields";

/**
 * Handed to useSelfSaving as its delay, so that typing does not cause a request for each key.
 */
const SAVE_DELAY_MS = 800;
/**
 * How long the state stays "saved" before it falls back to "idle".
 */
const FRESH_MS = 2000;

/** A new one that cannot be stored yet: whoever looks something up meanwhile goes on with it. */
const begunAtom = atom<{ draft: AutomationDraft; owner: string } | null>(null);

/** One automation. What is changed is saved by itself as soon as the automation is whole. */
export function AutomationFormView() {
  const [editor, setEditor] = useAtom(automationEditorAtom);
  // Who comes back to this page begins with the list; a new task is in it by then.
  useEffect(() => () => setEditor(null), [setEditor]);
  const automations = useAtomValue(automationsAtom);
  const store = useStore();
  // Waits for the list: without it, an existing task could not be told from one that is gone.
  if (!editor || !automations) return null;
  const stored = "id" in editor ? automations.find(({ id }) => id === editor.id) : undefined;
  // Read through the store without subscribing, so a later change of defaults or workspace does
  // not by itself render the form again.
  const { runtime: agentRuntime, channelId, modelId } = store.get(agentDefaultsAtom) ?? {};
  // Runtime, channel and model go together: without a channel none of the three is passed on.
  const usual = {
    ...(channelId && { agentRuntime, channelId, modelId }),
    workspaceId: store.get(currentWorkspaceIdAtom) ?? "",
  };
  const draft = stored
    ? normalizeAutomationDraft(stored)
    : newAutomationDraft("newName" in editor ? editor.newName : "", usual);
  // For a new task 0 stands for "never stored", below the time of any stored one.
  const initial = { draft, updatedAt: stored?.updatedAt ?? 0 };
  // The editor atom keeps newName after the first save, so the key stays the same and the form
  // goes on with its state. For stored tasks the id is the key, and another id starts a fresh
  // form.
  if ("newName" in editor) return <AutomationForm key="new" initial={initial} />;
  return <StoredAutomation key={editor.id} isThere={stored !== undefined} initial={initial} />;
}

/** One that is deleted meanwhile keeps its form, with what was written. Another one's id leads to no form for a new task. */
function StoredAutomation({ isThere, initial }: { isThere: boolean; initial: InitialForm }) {
  const close = useSetAtom(automationEditorAtom);
  const [wasThere, setWasThere] = useState(isThere);
  // Set during render, which makes React repeat this component at once. It only ever goes to true:
  // a task that arrives late gets its form, and one that disappears does not lose it.
  if (isThere && !wasThere) setWasThere(true);
  if (wasThere) return <AutomationForm initial={initial} />;
  return (
    <EmptyState
      icon={<CalendarClock />}
      title="这里没有这个定时任务"
      description="它可能已被删除，或者在另一台电脑上。"
      action={<Button onClick={() => close(null)}>查看全部定时任务</Button>}
    />
  );
}

interface InitialForm {
  draft: AutomationDraft;
  /**
   * Compared with the list's entry to notice a newer version from elsewhere.
   */
  updatedAt: number;
}

function AutomationForm({ initial }: { initial: InitialForm }) {
  const close = useSetAtom(automationEditorAtom);
  const leaveEdits = useSetAtom(leaveEditsAtom);
  const today = useAtomValue(todayAtom);
  const [begun, setBegun] = useAtom(begunAtom);
  /** As the host has it, as far as this form knows. */
  const [base, setBase] = useState(initial);
  const isAway = useAtomValue(connectionAtom) === null;
  const store = useStore();
  // Made once per form and sent with each attempt to create, so that repeated attempts carry the
  // same id.
  const [operationId] = useState(() => crypto.randomUUID());
  // Fixed when the form opens. Later comparisons with the store's current owner tell whether the
  // window has moved on.
  const [owner] = useState(() => store.get(ownerAtom));
  // A draft begun earlier is taken up only by a form for a new task, and only under the owner it
  // was begun for.
  const [written, setDraft] = useState(!initial.draft.id && begun?.owner === owner ? begun.draft : initial.draft);
  const boundTo = useAtomValue(agentSessionsByIdAtom).get(written.bindToSession ? written.boundSessionId : "");
  // Derived at each render; written itself stays as typed. Saving and display use draft, while
  // edits go to written through change.
  const draft = withAgentOf(boundTo, written);
  const [isFresh, setIsFresh] = useState(false);
  const automation = useAtomValue(automationsAtom)?.find(({ id }) => id === draft.id);
  // Merges into the latest state, not the rendered one. This matters in save, where the id is
  // added after a wait and must not undo what was typed meanwhile.
  const change = (part: Partial<AutomationDraft>) => setDraft((now) => ({ ...now, ...part }));
  // The part of the draft that may be saved, worked out against base. It can differ from what is
  // on screen, for instance in the name.
  const toStore = storedPart(draft, base.draft);
  // Without a name it keeps the one that it had.
  const missing = missingParts({ ...draft, name: toStore.name });
  // A draft without an id counts as changed even if nobody has touched it, since the host does not
  // have it yet.
  const isChanged = automationDraftSnapshot(toStore) !== automationDraftSnapshot(base.draft) || !draft.id;
  const isReady = isChanged && canBeStored(toStore);
  // Not part of isReady. It keeps the state at "dirty" and is passed to ScheduleFields.
  const isPast = wouldStartAtOnce(draft, base.draft);
  const { commit, isSaving, hasFailed } = useSelfSaving({ value: toStore, isReady, delayMs: SAVE_DELAY_MS, save });
  // Takes in a newer version from the list during render. With base at 100 and the entry at 140,
  // both are merged and base moves to 140; the next pass compares 140 with 140 and stops. While a
  // save runs this waits, because the newer entry may be the form's own, and save then sets base
  // to its time.
  if (automation && automation.updatedAt > base.updatedAt && !isSaving) {
    const theirs = normalizeAutomationDraft(automation);
    setDraft(withForeignChanges(written, base.draft, theirs));
    // base has no edits of its own, so it stands in both places of the merge.
    setBase({ draft: withForeignChanges(base.draft, base.draft, theirs), updatedAt: automation.updatedAt });
  }

  /** Known as soon as it is stored: the form may have gone by then, with more to save. */
  const id = useRef(draft.id);
  const wasTried = useRef(false);
  async function save(current: AutomationDraft): Promise<void> {
    try {
      const isFirst = !wasTried.current;
      wasTried.current = true;
      // A result of null means that the task is gone, and it is turned into an error below.
      const stored: Automation | null = id.current
        ? await desktopAPI.updateAutomation(buildAutomationUpdateInput(current, id.current))
        : await desktopAPI.createAutomation({ ...buildAutomationCreateInput(current), operationId });
      if (!stored) throw new Error("定时任务已不存在");
      // An earlier try may have come through unheard: then that one is stored, and what was written since is a change.
      const isEarlier = !id.current && !isFirst;
      // Suppose a first try stored A but its answer was lost, and the next one sends B. The host
      // answers with A, base becomes A, and B still differs from it, so it is saved as an update.
      const known = isEarlier ? withForeignChanges(current, current, normalizeAutomationDraft(stored)) : current;
      id.current = stored.id;
      change({ id: stored.id });
      // base gets what was sent, not what is on screen by now: words typed during the request
      // still count as changed and are saved next.
      setBase({ draft: { ...known, id: stored.id }, updatedAt: stored.updatedAt });
      setIsFresh(true);
    } catch (error) {
      // The window may work with another Core by now. The one that has got it cannot say so here any more.
      if (store.get(ownerAtom) === owner) toast.error("保存失败", { description: failureText(error) });
      // Thrown on so that useSelfSaving learns of the failure; hasFailed and the result of commit
      // come from there.
      throw error;
    }
  }
  // Keeps a new draft only if it was touched, was never stored and is not ready to be. In other
  // cases a form for a new task clears the memory, and a form for a stored one leaves it alone.
  useOnLeaving(() => {
    const isBegun = automationDraftSnapshot(draft) !== automationDraftSnapshot(initial.draft);
    if (!initial.draft.id) setBegun(!id.current && !isReady && isBegun ? { draft, owner } : null);
  });
  // The person has said what becomes of what the host cannot or does not take.
  const isHeld = isAway || hasFailed;
  // True lets the leaving go on: there is nothing to save, or saving is not possible now.
  // Otherwise commit decides.
  useLastSave(async () => !isReady || isHeld || commit());
  useEffect(() => {
    if (!isFresh) return;
    const timer = setTimeout(() => setIsFresh(false), FRESH_MS);
    return () => clearTimeout(timer);
  }, [isFresh]);

  // Missing parts are told and end the action without an error. Otherwise pending changes are
  // saved first, so that the run uses what is on screen. id.current is read afterwards, since that
  // very save may have created the task.
  const run = useAction("立即运行失败", async () => {
    if (missing.length > 0) return void toast.error(`请先补全：${missing.join("、")}`);
    const isStored = !isChanged || (await commit());
    if (!isStored || !id.current) throw new Error("任务尚未创建");
    await runNow(id.current, toStore.name);
  });
  // The first match wins: saving hides an earlier error, and an error hides "dirty". "saved" needs
  // a form with nothing changed, missing or past.
  const state: SaveState = isSaving
    ? "saving"
    : hasFailed
      ? "error"
      : isChanged || isPast || missing.length > 0
        ? "dirty"
        : isFresh
          ? "saved"
          : "idle";
  // The guard counts as dirty only where saving by itself cannot help: the draft is ready, but the
  // connection is gone or the last save failed.
  return (
    <div className="flex min-h-0 flex-1 flex-col">
      <UnsavedEditsGuard isDirty={isReady && isHeld} isSaving={isSaving} save={commit} discard={() => {}} />
      <header className="flex flex-wrap items-center gap-3 pb-3">
        <span className="-ml-3 flex">
          <Button kind="quiet" icon={<ArrowLeft />} onClick={() => leaveEdits(() => close(null))}>
            定时任务
          </Button>
        </span>
        <AutomationSaveStatus state={state} wasSaved={draft.id !== undefined} />
        {missing.length > 0 && (
          <span className="text-caption text-muted-foreground">请先补全：{missing.join("、")}</span>
        )}
        <span className="ml-auto flex items-center gap-3">
          <label className="flex items-center gap-2 text-control">
            {draft.active ? "启用" : "暂停"}
            <Switch aria-label="启用" checked={draft.active} onChange={(active) => change({ active })} />
          </label>
          <Button icon={<Play />} isBusy={run.isBusy} onClick={() => run.run()}>
            立即运行
          </Button>
        </span>
      </header>
      <div className="min-h-0 flex-1 overflow-y-auto">
        <div className="mx-auto flex max-w-180 flex-col gap-6 pb-10">
          <SavedAsTyped value>
            <TextField
              label="任务名称"
              maxLength={200}
              placeholder={base.draft.name}
              // A new one has a name that says nothing: whoever begins to write replaces it.
              autoFocus={!initial.draft.id}
              onFocus={(event) => draft.id || event.target.select()}
              value={draft.name}
              onChange={(name) => change({ name })}
            />
          </SavedAsTyped>
          <Field label="任务描述" description="写给 Agent：做什么，结果放在哪里。法定节假日要跳过，也写在这里。">
            {() => (
              <div className="h-60 overflow-hidden rounded-md border border-line">
                <MarkdownRichEditor
                  value={draft.prompt}
                  editing
                  label="任务描述"
                  placeholder="例如：汇总“日报”文件夹里今天新增的文件，写成一页摘要，存到“摘要”文件夹。"
                  onChange={(prompt) => change({ prompt })}
                />
              </div>
            )}
          </Field>
          <div className="flex flex-col gap-2">
            <ScheduleFields draft={draft} isPast={isPast} onChange={change} />
            {automation?.active && automation.nextRunAt !== undefined && (
              <p className="text-caption text-muted-foreground tabular-nums">
                下次运行：{formatPlanDateLabel(automation.nextRunAt, today)}
              </p>
            )}
          </div>
          <ExecutionFields draft={draft} isBound={boundTo !== undefined} onChange={change} />
          <p className="text-caption text-muted-foreground">
            任务运行时没有人在旁边，所以 Agent 做事之前不请你批准。预设或目标会话的权限更严时，以它们为准。
          </p>
          {automation && (
            <>
              <PendingTriggerList triggers={automation.pendingTriggers ?? []} />
              <RunHistory runs={automation.runHistory} />
            </>
          )}
        </div>
      </div>
    </div>
  );
}
