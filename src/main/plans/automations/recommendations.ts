/** What the histories of automations suggest. Nothing is changed by itself, and what was dismissed is not said again. */
import { createJsonDocument } from "@riziro/storage/files";
import { isRecord } from "@riziro/shared";
import type { Automation, AutomationRecommendation } from "@riziro/shared/messages";
import { LONGEST_HISTORY } from "./record";

const FORTNIGHT_MS = 14 * 24 * 3_600_000;
/** So many good runs in a fortnight are a rhythm. */
const STEADY_RUNS = 5;
const FAILURES_IN_A_ROW = 3;

interface RecommendationPorts {
  path: string;
  changed(): void;
}

/**
 * What the histories yield by themselves. The id and the times are added when it is stored, and
 * duplicateKey ties it to an earlier one.
 */
type Candidate = Omit<AutomationRecommendation, "id" | "createdAt" | "updatedAt">;
export type Recommendations = ReturnType<typeof createRecommendations>;

export function createRecommendations({ path, changed }: RecommendationPorts) {
  const document = createJsonDocument<{ recommendations: AutomationRecommendation[] }>({
    path,
    parse,
    initial: () => ({ recommendations: [] }),
  });
  const all = () => document.read().value.recommendations;
  // Answered ones are not listed but stay stored, since their duplicateKey is what keeps them from
  // being suggested anew.
  const list = () => all().filter(({ status }) => status === "suggested");

  function save(recommendations: AutomationRecommendation[]): void {
    // Written before anybody is told, so whoever lists them on hearing of the change gets the new
    // state.
    document.write({ recommendations });
    changed();
  }

  return {
    /** What the automations of one window suggest. Others have theirs on a Core. */
    async refresh(readAutomations: () => Automation[] | Promise<Automation[]>): Promise<AutomationRecommendation[]> {
      let automations: Automation[];
      try {
        automations = await readAutomations();
      } catch (error) {
        console.warn("[定时任务] 无法读取当前任务，跳过推荐刷新:", error);
        // Without the automations there is nothing to compare with, so the last suggestions are
        // returned as they are and nothing is stored.
        return list();
      }
      // Read only after the wait: an answer given meanwhile is in it, and from here to the save
      // nothing else can come between.
      const stored = all();
      const next = suggestAutomationChanges(automations).reduce(withCandidate, stored);
      // The reduction hands back the very same array when nothing is new, so comparing identity is
      // enough to spare a write and a notice.
      if (next !== stored) save(next);
      const ids = new Set(automations.map(({ id }) => id));
      return list().filter(({ action }) => ids.has(action.automationId));
    },

    /** Takes in what is not here yet of another computer's file, with what the person has said to it. */
    merge(packed: unknown): boolean {
      const stored = all();
      const known = new Set(stored.map(({ duplicateKey }) => duplicateKey));
      // Under a key known here the local entry stays, together with its answer. A package without
      // a list throws in parse before anything is saved.
      const newcomers = parse(packed).recommendations.filter(({ duplicateKey }) => !known.has(duplicateKey));
      if (newcomers.length > 0) save([...stored, ...newcomers]);
      return newcomers.length > 0;
    },

    respond(input: unknown): AutomationRecommendation {
      // Input that is no record ends in the same error as one without an id or with an unknown
      // answer.
      const { id, status } = isRecord(input) ? input : {};
      const isAnswer = status === "accepted" || status === "dismissed" || status === "snoozed";
      if (typeof id !== "string" || !isAnswer) throw new Error("无效的推荐反馈");
      const stored = all();
      const found = stored.find((one) => one.id === id);
      if (!found) throw new Error("推荐不存在");
      const answered: AutomationRecommendation = { ...found, status, updatedAt: Date.now() };
      save(stored.map((one) => (one === found ? answered : one)));
      return answered;
    },
  };
}

function parse(stored: unknown) {
  // A missing list is an error for the whole, while a single entry that lacks one of the needed
  // texts is just dropped.
  if (!isRecord(stored) || !Array.isArray(stored.recommendations)) throw new Error("没有推荐列表");
  return { recommendations: stored.recommendations.filter(isRecommendation) };
}

const isRecommendation = (entry: unknown): entry is AutomationRecommendation =>
  isRecord(entry) && ["id", "status", "title", "duplicateKey"].every((field) => typeof entry[field] === "string");

/** The same list when nothing is new in it. */
function withCandidate(stored: AutomationRecommendation[], candidate: Candidate): AutomationRecommendation[] {
  const now = Date.now();
  const known = stored.find(({ duplicateKey }) => duplicateKey === candidate.duplicateKey);
  if (!known) return [...stored, { ...candidate, id: crypto.randomUUID(), createdAt: now, updatedAt: now }];
  // An accepted or dismissed one is left as it is. A snoozed one takes the candidate's status, so
  // it is suggested again at the next refresh that still finds the reason for it.
  const isOpen = known.status === "suggested" || known.status === "snoozed";
  // Spreading the known one first keeps its id, its times and its order of fields, on which the
  // comparison as text depends.
  const next = { ...known, ...candidate };
  if (!isOpen || JSON.stringify(next) === JSON.stringify(known)) return stored;
  return stored.map((one) => (one === known ? { ...next, updatedAt: now } : one));
}

function suggestAutomationChanges(automations: readonly Automation[], now = Date.now()): Candidate[] {
  return automations.flatMap((automation) => {
    const { id, name, active, scheduleType } = automation;
    if (!active || scheduleType === "once") return [];
    // A run exactly 14 days old still counts.
    const recent = automation.runHistory.filter(({ runAt }) => runAt >= now - FORTNIGHT_MS);
    const successes = recent.filter(({ status }) => status === "success").length;
    // The history is cut: one that runs every hour fills it within a day.
    const times = `${successes} 次${recent.length >= LONGEST_HISTORY ? "以上" : ""}`;
    // Takes the front of the list as the latest runs, so the history has to be kept newest first.
    const latest = recent.slice(0, FAILURES_IN_A_ROW);
    const common = { action: { type: "edit_automation", automationId: id }, status: "suggested" } as const;
    const evidence = (label: string, detail: string) => [{ label, detail, sourceId: id, sourceKind: "automation" }];
    const found: Candidate[] = [];
    // Five successes give a confidence of 0.65 + 0.25 = 0.9, and from six on it stays at 0.95. The
    // key holds no count, so a sixth success renews the same suggestion instead of adding another.
    if (successes >= STEADY_RUNS) {
      found.push({
        ...common,
        kind: "schedule",
        title: `继续自动化「${name}」`,
        reason: `这个任务在最近 14 天成功运行了 ${times}，已经形成稳定的重复流程。建议保留为明确的周期任务，并检查输出是否符合预期。`,
        confidence: Math.min(0.95, 0.65 + 0.05 * successes),
        safetyLevel: "runs_agent",
        duplicateKey: `schedule:${id}:cadence`,
        evidence: evidence("运行频率", `最近 14 天成功 ${times}`),
      });
    }
    // The length is checked too, because two failures alone would also pass `every`, as would no
    // runs at all. An automation with five earlier successes and three fresh failures gets both
    // suggestions.
    if (latest.length === FAILURES_IN_A_ROW && latest.every(({ status }) => status === "error")) {
      found.push({
        ...common,
        kind: "maintenance",
        title: `检查定时任务「${name}」`,
        reason: `该任务最近连续 ${FAILURES_IN_A_ROW} 次运行失败，建议检查任务范围、权限、模型或外部数据源。Riziro 不会自动修改任务。`,
        confidence: 0.9,
        safetyLevel: "read_only",
        duplicateKey: `maintenance:${id}:failures`,
        evidence: evidence("连续失败", `最近 ${FAILURES_IN_A_ROW} 次运行均失败`),
      });
    }
    return found;
  });
}
