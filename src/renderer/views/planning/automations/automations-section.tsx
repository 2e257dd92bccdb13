/*
 * Shows the automations grouped by state, lets the person create, edit and delete them, and lists
 * recommendations about them. The list comes from automationsAtom. Setting automationEditorAtom
 * swaps the whole section for the form, and clearing it brings the list back. Recommendations and
 * preset names are read from the host through useHostData, while deletions and answers go through
 * useAction. For a target owned by a Core, the maintenance panel is shown as well.
 */
import type { Automation, AutomationRecommendation } from "@riziro/shared/messages";
import { useAtom, useAtomValue } from "jotai";
import { CalendarClock, Plus } from "lucide-react";
import { useCallback, useEffect, useState } from "react";
import { desktopAPI } from "../../../lib/desktop-api";
import { toast } from "../../../lib/toast";
import { useAction } from "../../../lib/use-action";
import { useHostData } from "../../../lib/use-host-data";
import { agentWorkspacesAtom } from "../../../state/agents";
import { automationEditorAtom, automationsAtom } from "../../../state/automations";
import { isOwnedByCore } from "../../../state/core-target/core-rules";
import { connectionAtom, coreTargetStateAtom } from "../../../state/core-target/core-target-atoms";
import { Button } from "../../../ui/button";
import { Confirmation } from "../../../ui/confirmation";
import { Disclosure } from "../../../ui/disclosure";
import { EmptyState } from "../../../ui/empty-state";
import { LongList } from "../../../ui/long-list";
import { AutomationMaintenancePanel } from "./core-maintenance";
import { AutomationFormView } from "./editor/automation-form";
import { AutomationRow } from "./automation-row";
import { nextAutomationName } from "./next-name";
import { isRunning, stateOf, type AutomationState } from "./schedule-text";

/** What agents do on their own, and when. */
export function AutomationsSection() {
  const automations = useAtomValue(automationsAtom);
  const isOfCore = isOwnedByCore(useAtomValue(coreTargetStateAtom));
  // Serves as the key of the maintenance panel: another connection mounts a new panel, so copies
  // and notices read over the earlier one do not stay on screen.
  const connection = useAtomValue(connectionAtom);
  const [editor, setEditor] = useAtom(automationEditorAtom);
  // The automation as it was when delete was clicked. The name and the running hint in the
  // confirmation come from this object, not from the live list.
  const [deleted, setDeleted] = useState<Automation | null>(null);
  const presetNameOf = usePresetNames(automations ?? []);
  // The confirmation closes only after the host has deleted the automation. If the call fails, the
  // lines after it are not reached and deleted stays set, so the question remains open for another
  // try.
  const remove = useAction("删除失败", async ({ id }: Automation) => {
    await desktopAPI.deleteAutomation(id);
    toast.success("已删除");
    setDeleted(null);
  });
  // Stands below the hooks because React needs the same hooks in the same order at each render,
  // whether the form or the list is shown.
  if (editor) return <AutomationFormView />;

  // The name is worked out at the click, from the list as last rendered. A list that has not
  // arrived yet counts as empty.
  const create = () => setEditor({ newName: nextAutomationName(automations ?? []) });
  // Gives false for a state without members, which React renders as nothing, so no bare heading
  // appears. It also covers a list that is not loaded: the filter is skipped and members is empty.
  const listOf = (title: string, state: AutomationState) => {
    const members = automations?.filter((automation) => stateOf(automation) === state) ?? [];
    return (
      members.length > 0 && (
        <section className="flex flex-col gap-1">
          <h2 className="px-3 text-caption text-muted-foreground">{title}</h2>
          <LongList
            label={title}
            className="flex flex-col"
            items={members}
            rowOf={(automation) => (
              <AutomationRow
                key={automation.id}
                automation={automation}
                presetName={presetNameOf(automation)}
                onEdit={() => setEditor({ id: automation.id })}
                onDelete={() => setDeleted(automation)}
              />
            )}
          />
        </section>
      )
    );
  };
  // The empty state needs a loaded list of length 0. While automations is not there yet, the
  // comparison is with undefined and fails, so nobody is told too early that there are no tasks.
  return (
    <div className="-mx-3 flex min-h-0 flex-1 flex-col gap-5 overflow-y-auto pb-8">
      <div className="flex flex-wrap items-center gap-3 px-3">
        <p className="min-w-0 flex-1 text-control text-muted-foreground">
          到点由 Agent 自动完成。除非预设或目标会话的权限更严，它做事之前不请你批准，请只交给它你放心的事。
        </p>
        <Button kind="primary" icon={<Plus />} data-planning-primary-action="automations" onClick={create}>
          新建定时任务
        </Button>
      </div>
      {isOfCore && <AutomationMaintenancePanel key={connection} />}
      <Recommendations onInspect={(id) => setEditor({ id })} />
      {automations?.length === 0 && (
        <EmptyState
          icon={<CalendarClock />}
          title="还没有定时任务"
          description="例如：每个工作日九点汇总新文件。也可以在会话里让 Agent 替你建立。"
          action={<Button onClick={create}>新建定时任务</Button>}
        />
      )}
      {listOf("启用中", "active")}
      {listOf("已暂停", "paused")}
      {listOf("已完成", "completed")}
      {deleted && (
        <Confirmation
          isOpen
          title={`确定要删除定时任务「${deleted.name}」吗？`}
          description={`${isRunning(deleted) ? "正在进行的这次运行会停止，" : ""}之后不再运行。它建立的会话会保留。`}
          confirmLabel="删除"
          tone="danger"
          isBusy={remove.isBusy}
          onConfirm={() => remove.run(deleted)}
          onCancel={() => setDeleted(null)}
        />
      )}
    </div>
  );
}

/**
 * Defined outside the component so that useHostData gets the same function at each render;
 * usePresetNames reaches the same with useCallback.
 */
const loadRecommendations = () => desktopAPI.refreshRecommendations();

/** Folded at first: whoever has tasks comes to see them. */
function Recommendations({ onInspect }: { onInspect(automationId: string): void }) {
  // A change told by the host and a change of the automations both lead to the same reload, so the
  // cards follow either.
  const { value, reload } = useHostData("定时任务推荐", loadRecommendations);
  const automations = useAtomValue(automationsAtom);
  // What the subscription returns is handed to React as the cleanup of the effect.
  useEffect(() => desktopAPI.onRecommendationsChanged(reload), [reload]);
  // Recommendations speak of the tasks as these are now.
  useEffect(reload, [automations, reload]);
  // The answer is stored first; a failure there skips the reload and all that follows. Accepting
  // changes no task here: it opens the one that the recommendation is about, provided it is still
  // in the list. The last argument names each call by the recommendation's id, so isBusyWith marks
  // only the card concerned.
  const answer = useAction(
    "处理建议失败",
    async ({ id, action }: AutomationRecommendation, status: "accepted" | "dismissed") => {
      await desktopAPI.respondToRecommendation({ id, status });
      reload();
      if (status === "dismissed") toast.success("已忽略这条建议");
      else if (automations?.some((automation) => automation.id === action.automationId)) onInspect(action.automationId);
    },
    ({ id }) => id,
  );
  // Covers both no value yet and an empty list: the disclosure is left out altogether instead of
  // showing a count of 0.
  if (!value?.length) return null;
  // The confidence is multiplied by 100 and rounded for display: 0.847 becomes 85%.
  const cardOf = (recommendation: AutomationRecommendation) => (
    <li key={recommendation.id} className="flex flex-col gap-2 rounded-lg border border-border p-3">
      <header className="flex items-baseline gap-2">
        <h3 className="min-w-0 flex-1 text-body font-medium">{recommendation.title}</h3>
        <span className="text-caption text-muted-foreground tabular-nums">
          {Math.round(recommendation.confidence * 100)}%
        </span>
      </header>
      <p className="text-control text-muted-foreground">{recommendation.reason}</p>
      <ul className="text-caption text-muted-foreground">
        {recommendation.evidence.map(({ label, detail }) => (
          <li key={label}>
            {label}：{detail}
          </li>
        ))}
      </ul>
      <div className="flex gap-2">
        <Button
          size="small"
          isBusy={answer.isBusyWith(recommendation.id)}
          onClick={() => answer.run(recommendation, "accepted")}
        >
          检查任务
        </Button>
        <Button size="small" kind="quiet" onClick={() => answer.run(recommendation, "dismissed")}>
          不再建议
        </Button>
      </div>
    </li>
  );
  return (
    <section className="px-3">
      <Disclosure title={`建议（${value.length}）`}>
        <LongList label="建议" className="flex flex-col gap-2" items={value} rowOf={cardOf} />
      </Disclosure>
    </section>
  );
}

/** What each task works with, also where that is its workspace's default. */
function usePresetNames(automations: readonly Automation[]): (automation: Automation) => string | undefined {
  const workspaces = useAtomValue(agentWorkspacesAtom);
  // A set, so that a workspace with several tasks is asked only once, and workspaces without tasks
  // not at all.
  const wanted = new Set(automations.map(({ workspaceId }) => workspaceId));
  // Joined into one string because strings compare by content. A fresh array would differ at each
  // render and make load a new function each time. Three tasks in two workspaces with the slugs a
  // and b give "a\nb", and the string stays equal until the set or order of slugs changes.
  const slugs = workspaces.flatMap(({ id, slug }) => (wanted.has(id) ? [slug] : [])).join("\n");
  // With no workspace wanted, splitting still yields one blank entry; the filter drops it, so no
  // request is made. allSettled lets one workspace fail without costing the others their names.
  const load = useCallback(async () => {
    const names = await Promise.allSettled(slugs.split("\n").filter(Boolean).map(readPresetNames));
    return new Map(names.flatMap((each) => (each.status === "fulfilled" ? [each.value] : [])));
  }, [slugs]);
  const names = useHostData("预设名称", load).value;
  // Goes from the task's workspace to its slug, then to that workspace's names. An unknown
  // workspace, names still loading or a failed request all end in undefined rather than an error.
  return ({ workspaceId, presetId }) => {
    const slug = workspaces.find(({ id }) => id === workspaceId)?.slug;
    return names?.get(slug ?? "")?.get(presetId ?? "");
  };
}

/** The default's name stands under the empty id too. */
async function readPresetNames(slug: string): Promise<[slug: string, names: ReadonlyMap<string, string>]> {
  // Both requests run at once, and if either fails the whole workspace counts as failed in
  // usePresetNames.
  const [presets, usualId] = await Promise.all([
    desktopAPI.listAgentPresets(slug),
    desktopAPI.getDefaultAgentPreset(slug),
  ]);
  const names = new Map(presets.map(({ id, name }) => [id, name]));
  // Undefined if the default's id is not among the listed presets. Then no extra entry is made,
  // and tasks without a preset of their own show no name.
  const usual = names.get(usualId);
  return [slug, usual === undefined ? names : names.set("", usual)];
}
