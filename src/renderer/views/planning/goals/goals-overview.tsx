/*
 * Shows goals in two sections, live and ended, and runs the actions chosen in their rows. Current
 * goals come from `goalsAtom`; the host's overview adds the archived ones and fills in titles and
 * workspaces that the known sessions lack. `listGoals` merges and orders them, `Section` groups
 * them by workspace, and `GoalEntry` draws each. One action and one clock serve both sections, so
 * a running action disables the buttons of all rows.
 */
import { DEFAULT_GOAL_LIMITS, type AgentGoal } from "@riziro/shared/goals";
import type { GoalOverviewEntry } from "@riziro/shared/messages";
import { useAtomValue } from "jotai";
import { Target } from "lucide-react";
import { useEffect, useMemo } from "react";
import { useNow } from "../../../goals";
import { desktopAPI } from "../../../lib/desktop-api";
import { toast } from "../../../lib/toast";
import { useAction } from "../../../lib/use-action";
import { useHostData } from "../../../lib/use-host-data";
import { agentSessionsAtom, agentWorkspacesAtom } from "../../../state/agents";
import { goalsAtom } from "../../../state/goals/goals";
import { Badge } from "../../../ui/badge";
import { EmptyState } from "../../../ui/empty-state";
import { GoalEntry } from "./goal-entry";
import { groupByWorkspace, listGoals } from "./overview-rules";

/** There is nothing to begin here, so who comes with the keyboard can scroll. */
const entrance = { role: "group", "aria-label": "Goal 总览", tabIndex: 0, "data-planning-primary-action": "goals" };

/**
 * Defined outside the component, so `useHostData` is given the same function on each render.
 */
const loadOverview = () => desktopAPI.getGoalOverview();

/** The goals of all sessions: those under way, and those that have ended. */
export function GoalsOverview() {
  const goals = useAtomValue(goalsAtom);
  const sessions = useAtomValue(agentSessionsAtom);
  const { value, isLoading, reload } = useHostData("Goal 总览", loadOverview);
  // Changes when a goal comes, goes or takes another status, but not when merely its summary or
  // iteration does. Without it, the overview would be asked for again at each step of a running
  // goal.
  const signature = [...goals.values()].map(({ id, status }) => `${id}:${status}`).join();
  // Runs once on mount too, and again for each new signature.
  useEffect(reload, [reload, signature]);

  const { live, ended } = useMemo(() => {
    const known = new Map(sessions.map((session) => [session.id, session]));
    // Live entries stand first, so where a session has several entries, `find` below takes the
    // title and workspace from a live one.
    const told = [...(value?.live ?? []), ...(value?.history ?? [])];
    // The known session goes first and the host's entry fills the gaps. An empty title counts as a
    // gap (`||`), while the workspace falls back only when it is missing (`??`).
    function entryOf(goal: AgentGoal, archived: boolean): GoalOverviewEntry {
      const session = known.get(goal.sessionId);
      // `?? {}` covers a session that the host has not told of, as before the first load: both
      // names are then undefined.
      const { sessionTitle, workspaceId } = told.find((entry) => entry.goal.sessionId === goal.sessionId) ?? {};
      return {
        goal,
        archived,
        sessionTitle: session?.title || sessionTitle,
        // A Core tells only the titles.
        workspaceId: session?.workspaceId ?? workspaceId,
      };
    }
    // Unarchived entries of the host serve just for the lookup above. Their goals are not listed
    // from here, since `goalsAtom` already holds the current state.
    const archived = told.filter((entry) => entry.archived);
    return listGoals(
      Array.from(goals.values(), (goal) => entryOf(goal, false)),
      archived.map(({ goal }) => entryOf(goal, true)),
    );
  }, [goals, sessions, value]);

  const act = useAction(
    "Goal 操作失败",
    async (operation: (sessionId: string) => Promise<unknown>, sessionId: string, done: string) => {
      // A rejection leaves before the toast, so success is announced only once the host has
      // finished; the failure is left to `useAction`.
      await operation(sessionId);
      toast.success(done);
    },
  );
  const now = useNow();
  const list = { now, isBusy: act.isBusy, onAct: act.run };

  // During loading the sections are shown instead, so that a person with archived goals is not
  // told for a moment that there are none.
  if (live.length + ended.length === 0 && !isLoading) {
    return (
      <div {...entrance}>
        <EmptyState
          icon={<Target />}
          title="还没有 Goal"
          description={
            <>
              在任意 Agent 会话输入 <code>/goal 目标</code> 启动持续目标；完成后会出现在这里。
            </>
          }
        />
      </div>
    );
  }
  const { maxIterations, maxConsecutiveFailures } = DEFAULT_GOAL_LIMITS;
  return (
    <div
      {...entrance}
      className="-mx-3 flex min-h-0 flex-1 flex-col gap-6 overflow-y-auto pb-8 outline-none *:w-full *:max-w-5xl"
    >
      <Section title={`进行中（${live.length}）`} emptyText="当前没有进行中的目标。" entries={live} {...list} />
      <Section
        title={`最近结束（${ended.length}）`}
        emptyText={isLoading ? "读取归档…" : "还没有结束的目标。"}
        entries={ended}
        {...list}
      />
      <p className="px-3 text-caption text-muted-foreground">
        默认最多 {maxIterations} 轮，连续 {maxConsecutiveFailures} 轮无进展时停止；预算可在会话内 Goal
        状态栏编辑。完整历史也在那里展开。
      </p>
    </div>
  );
}

/**
 * Derived from the props of `GoalEntry`, so a prop added there has to be supplied here too, and
 * `Section` passes it on unchanged.
 */
type ListProps = Omit<Parameters<typeof GoalEntry>[0], "entry">;

interface SectionProps extends ListProps {
  title: string;
  emptyText: string;
  entries: readonly GoalOverviewEntry[];
}

function Section({ title, emptyText, entries, ...list }: SectionProps) {
  // Workspace names are looked up at render time, so a renamed workspace shows at once. A heading
  // for each group appears only when there are at least two.
  const groups = groupByWorkspace(entries, useAtomValue(agentWorkspacesAtom));
  return (
    <section aria-label={title} className="flex flex-col gap-1">
      <h2 className="px-3 text-caption text-muted-foreground">{title}</h2>
      {groups.length === 0 && <p className="px-3 py-2 text-control text-muted-foreground">{emptyText}</p>}
      {groups.map((group) => (
        <div key={group.workspaceId ?? ""} className="flex flex-col">
          {groups.length > 1 && (
            <h3 className="flex items-center gap-1.5 px-3 pt-2 pb-1 text-control font-medium">
              {group.name}
              <span className="text-muted-foreground tabular-nums">{group.entries.length}</span>
              {group.isWaiting && <Badge tone="warning">待处理</Badge>}
            </h3>
          )}
          <ul className="flex flex-col">
            {group.entries.map((entry) => (
              <GoalEntry key={entry.goal.id} entry={entry} {...list} />
            ))}
          </ul>
        </div>
      ))}
    </section>
  );
}
