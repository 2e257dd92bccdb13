/*
 * Edits a goal's objective, contract and limits in a dialog, and can resume the goal in the same
 * step. The dialog opens when the session's `editor` atom holds a goal, and the form keeps its own
 * copies of the fields. On saving, the fields become a patch of what has changed, the host's
 * present goal is compared with the one edited, the patch is written, and only then is the goal
 * resumed. A failure at any of these steps keeps the dialog open and shows its text there.
 */
import { durationText } from "@riziro/shared";
import {
  exhaustedGoalBudgets,
  getGoalControls,
  GOAL_CONTRACT_FIELD_LIMIT,
  goalElapsedMs,
  mergeGoalLimits,
  type AgentGoal,
  type GoalContract,
} from "@riziro/shared/goals";
import type { GoalPatch } from "@riziro/shared/messages";
import { useAtom } from "jotai";
import { useState } from "react";
import { grouped } from "../../../goals";
import { desktopAPI } from "../../../lib/desktop-api";
import { failureText } from "../../../lib/failure-text";
import { toast } from "../../../lib/toast";
import { Button } from "../../../ui/button";
import { Dialog } from "../../../ui/dialog";
import { TextArea } from "../../../ui/text-area";
import { TextField } from "../../../ui/text-field";
import { goalDialogsOf } from "./goal-dialogs";
import { goalLimitsForm, parseGoalLimitsForm } from "./goal-form";

export function GoalEditorDialog({ sessionId }: { sessionId: string }) {
  const [goal, setGoal] = useAtom(goalDialogsOf(sessionId).editor);
  // The key holds the revision too, so opening another goal, or a later state of the same one,
  // builds the form anew from it.
  return goal && <GoalEditor key={`${goal.id}:${goal.revision}`} opened={goal} onClose={() => setGoal(null)} />;
}

/**
 * Leads from a kind of used-up budget to its field in the form. The limit on consecutive failures
 * is no such budget, so its field is never marked as used up.
 */
const fieldsOfBudgets = { iterations: "maxIterations", duration: "maxDurationMinutes", tokens: "maxTokens" } as const;
const contractFields = ["verification", "constraints", "stopWhen"] as const;

/** Only what the person has changed, since the conversation keeps a line on it. Throws with what is wrong. */
function patchOf(goal: AgentGoal, objective: string, contract: GoalContract, form: ReturnType<typeof goalLimitsForm>) {
  if (!objective.trim()) throw new Error("目标不能为空");
  // A missing field counts as empty text, so one that was never filled in is no change.
  const changed = contractFields.filter((field) => (contract[field] ?? "") !== (goal.contract?.[field] ?? ""));
  // Only changed fields are measured, so a longer text that the goal already has does not stand in
  // the way of other edits.
  if (changed.some((field) => contract[field]!.length > GOAL_CONTRACT_FIELD_LIMIT)) {
    throw new Error("每项契约最多 240 字符");
  }
  // A limit that the goal lacks is compared as null. If only the turns go from 10 to 20, the patch
  // carries `maxIterations: 20` and no other limit.
  const limits = Object.entries(parseGoalLimitsForm(form)).filter(
    ([name, limit]) => limit !== (goal.limits[name as keyof typeof goal.limits] ?? null),
  );
  // Spreading `false` adds nothing, so an untouched form yields an empty object. The contract goes
  // in whole even if one field has changed, while the limits hold just the changed ones.
  const patch: GoalPatch = {
    ...(objective.trim() !== goal.goal && { goal: objective.trim() }),
    ...(changed.length > 0 && { contract }),
    ...(limits.length > 0 && { limits: Object.fromEntries(limits) }),
  };
  return patch;
}

function GoalEditor({ opened, onClose }: { opened: AgentGoal; onClose(): void }) {
  /** As the host has it, for all that the person knows. */
  const [goal, setGoal] = useState(opened);
  // The fields take their first values from the goal and are not reset by `setGoal`, so what was
  // typed stays when the saving succeeds but the resume does not.
  const [objective, setObjective] = useState(goal.goal);
  const [contract, setContract] = useState<GoalContract>({ ...goal.contract });
  const [limits, setLimits] = useState(() => goalLimitsForm(goal));
  const [error, setError] = useState<string>();
  const [work, setWork] = useState<"save" | "resume">();
  const { canEdit, canResume, budgetEditRequired } = getGoalControls(goal);
  // A goal short of budget cannot be resumed as it stands, yet the button is offered, because the
  // same save may raise the limit. `save` checks again before resuming.
  const mayResume = canEdit && goal.status !== "completed" && (canResume || budgetEditRequired);

  async function save(isResumed: boolean): Promise<void> {
    // Built before the host is asked, so wrong input ends here without any call.
    const patch = patchOf(goal, objective, contract, limits);
    const { sessionId } = goal;
    const current = await desktopAPI.getGoal(sessionId);
    // Guards against writing over changes made since the editor opened. A goal that is gone gives
    // undefined for its id and is refused as well.
    if (current?.id !== goal.id || current.revision !== goal.revision) {
      throw new Error("Goal 已变化，请关闭编辑器后重新打开");
    }
    // Judged by the goal just fetched, since it may have begun to run after the dialog was opened.
    if (!getGoalControls(current).canEdit) throw new Error("Goal 正在运行或停止，请结束后编辑");
    // Tries the limits as they would be after saving. If one is still used up, the resume is
    // refused before anything is written.
    const wanted = { ...goal, limits: mergeGoalLimits(goal.limits, patch.limits ?? {}) };
    if (isResumed && budgetEditRequired && exhaustedGoalBudgets(wanted).length > 0) {
      throw new Error("请将已耗尽的预算提高到当前用量以上，或留空改为不限");
    }
    // With nothing changed no update is sent, and the goal just fetched stands for the saved one.
    const saved = Object.keys(patch).length > 0 ? await desktopAPI.updateGoal(sessionId, patch) : current;
    // Set before the resume, which may still fail: a second try then compares with the revision
    // just saved and not with the outdated one.
    setGoal(saved);
    if (isResumed) {
      if (!getGoalControls(saved).canResume) throw new Error("修改已保存，但当前状态或预算仍不允许恢复");
      await desktopAPI.resumeGoal(sessionId);
    }
    toast.success(isResumed ? "Goal 已更新并恢复" : "Goal 已更新");
    onClose();
  }

  function submit(isResumed: boolean): void {
    // Submitting with the keyboard lands here as well as the buttons, so a second request is
    // dropped while the first is at work.
    if (work) return;
    setError(undefined);
    setWork(isResumed ? "resume" : "save");
    save(isResumed)
      .catch((failure: unknown) => setError(failureText(failure)))
      .finally(() => setWork(undefined));
  }

  // The room for typing grows to the length of the text the goal already has, so that an overlong
  // one can be shown and shortened. Once changed, it must fit the limit to be saved.
  const contractField = (field: keyof GoalContract, label: string, example: string) => (
    <TextField
      label={label}
      placeholder={`例如：${example}`}
      maxLength={Math.max(GOAL_CONTRACT_FIELD_LIMIT, goal.contract?.[field]?.length ?? 0)}
      disabled={work !== undefined}
      value={contract[field] ?? ""}
      onChange={(text) => setContract({ ...contract, [field]: text })}
    />
  );
  // The form's texts for the goal as last known. A used-up limit loses its error as soon as its
  // field differs from these; whether the new value is enough is decided in `save`.
  const atFirst = goalLimitsForm(goal);
  const exhausted = exhaustedGoalBudgets(goal).map(({ kind }) => fieldsOfBudgets[kind]);
  const limitField = (field: keyof typeof limits, label: string, trailing?: string) => (
    <TextField
      label={label}
      error={
        exhausted.some((each) => each === field) && limits[field] === atFirst[field]
          ? "已经用完：请提高，或留空改为不限"
          : undefined
      }
      inputMode={field === "maxDurationMinutes" ? "decimal" : "numeric"}
      placeholder={field === "maxConsecutiveFailures" ? undefined : "不限"}
      trailing={trailing}
      disabled={work !== undefined}
      value={limits[field]}
      onChange={(text) => setLimits({ ...limits, [field]: text })}
    />
  );
  // Closing is ignored while work is under way, so that its outcome, above all an error, still has
  // a place to appear.
  return (
    <Dialog
      isOpen
      onClose={() => work || onClose()}
      title="编辑目标、契约与预算"
      description="沿用当前会话上下文和已有执行历史。修改只在 Goal 非运行时生效。"
      onSubmit={() => submit(mayResume)}
      onOpenAutoFocus={(event) => {
        // Who comes for more budget begins at the limit that has run out.
        const field = (event.target as HTMLElement).querySelector<HTMLInputElement>("input[aria-invalid=true]");
        // With no field marked, the dialog's usual first focus is kept. Otherwise that is
        // prevented and the old number selected, so that typing replaces it.
        if (!field) return;
        event.preventDefault();
        field.focus();
        field.select();
      }}
      actions={
        <>
          <Button disabled={work !== undefined} onClick={onClose}>
            取消
          </Button>
          <Button
            kind={mayResume ? "ordinary" : "primary"}
            isBusy={work === "save"}
            disabled={work === "resume"}
            onClick={() => submit(false)}
          >
            保存
          </Button>
          {mayResume && (
            <Button kind="primary" type="submit" isBusy={work === "resume"} disabled={work === "save"}>
              {work === "resume" ? "处理中…" : "保存并恢复"}
            </Button>
          )}
        </>
      }
    >
      <div className="flex flex-col gap-3.5">
        <TextArea label="目标" minHeight={72} disabled={work !== undefined} value={objective} onChange={setObjective} />
        {contractField("verification", "验收证据", "每一家都有价格和交付时间")}
        {contractField("constraints", "执行约束", "不改动原始报价单")}
        {contractField("stopWhen", "停止条件", "需要付费或登录时停下来问我")}
        <div className="grid grid-cols-2 gap-3.5 max-sm:grid-cols-1">
          {limitField("maxIterations", "轮次上限（可选）")}
          {limitField("maxDurationMinutes", "净运行时长（分钟，可选）")}
          {limitField("maxConsecutiveFailures", "连续无进展上限")}
          {limitField("maxTokens", "Token 上限（可选）")}
        </div>
        <p className="text-caption text-muted-foreground">
          已执行 {goal.iteration} 轮 · {durationText(goalElapsedMs(goal, goal.updatedAt))} ·{" "}
          {grouped(goal.usage?.totalTokens ?? 0)} tokens。预算留空表示不限；时长与 token
          在每轮结束时检查，快用完时会提示 Agent 收尾。
        </p>
        {error && (
          <p role="alert" className="text-danger">
            {error}
          </p>
        )}
      </div>
    </Dialog>
  );
}
