export type TaskStatus = "pending" | "in_progress" | "completed" | "failed" | "cancelled";

/** The tasks that an agent has set itself in a session, and what depends on what. */
export interface TaskGraph {
  nodes: Record<string, TaskGraphNode>;
  /** `from` waits for `to`. */
  edges: TaskGraphEdge[];
  /** `to` took the place of `from`. */
  forkEdges: TaskGraphEdge[];
  updatedAt: number;
}

interface TaskGraphEdge {
  from: string;
  to: string;
}

export interface TaskGraphNode {
  id: string;
  subject: string;
  description: string;
  status: TaskStatus;
  dependsOn: string[];
  dependedBy: string[];
  /** Paths of what the task produced. */
  artifact: string[];
  reviewStatus: string;
  createdAt: number;
  updatedAt: number;
  usage?: { totalTokens?: number; toolUses?: number; durationMs?: number };
  forkFrom?: string;
  forkReason?: string;
  abandonReason?: string;
  abandonConfidence?: number;
  abandonEvidence?: number[];
}

export interface TaskGraphSummary {
  totalTasks: number;
  statusCounts: Record<string, number>;
  nextPending: TaskGraphNode[];
  recentCompleted: { subject: string; artifact: string[] }[];
  recentCancelled: { subject: string; artifact: string[] }[];
}

/** What a look back at a session found out about directions that were given up. */
export interface RetrospectiveResult {
  graph: TaskGraph;
  newAbandonments: number;
  unmappedNotes: {
    direction: string;
    reason: string;
    reasonVerbatim: string;
    evidenceTurns: number[];
    switchedTo: string | null;
    confidence: number;
  }[];
  analyzedRange: { start: number; end: number };
  lastAnalyzedTurn: number;
  skipped?: "no-new-turns" | "llm-failed" | "parse-failed";
}

/** What the governor of a session knows of its tasks. */
export interface HarnessTaskView {
  sessionId: string;
  goal?: {
    state: "active" | "paused" | "settled";
    activeTaskId?: string | undefined;
    pauseReason?: string | undefined;
  };
  tasks: Record<string, HarnessTask>;
}

interface HarnessTask {
  taskId: string;
  assurance?: {
    state: "not_required" | "pending" | "failed" | "verified" | "waived";
    reason: string;
    updatedAt: number;
  };
  /** Of the last turn that worked on it. */
  execution?: { state: "starting" | "running" | "retrying" | "compacting" | "interrupted" | "settled" | "failed" };
  lastFactSummary?: string;
  /** A next step that was proposed and not taken. */
  shadowCandidate?: {
    action: "ready_task" | "required_verification";
    reason: string;
    blockedReason: "permission_mode" | "shadow_mode";
    canManuallyContinue?: true;
  };
}
