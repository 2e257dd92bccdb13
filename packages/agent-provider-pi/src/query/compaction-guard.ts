const FEWEST_TURNS = 2;
const WINDOW_MINUTES = 5;
const MOST_IN_WINDOW = 2;

/** Keeps "/compact" from costing money where it gains nothing. */
export function createManualCompactionGuard(now = () => performance.now()) {
  const inFlight = new Set<string>();
  let recent: { sessionId: string; at: number }[] = [];

  return {
    /** Why the session shall not be compacted now, if it shall not. */
    objection(sessionId: string, turnCount: number): string | undefined {
      recent = recent.filter(({ at }) => now() - at < WINDOW_MINUTES * 60_000);
      if (inFlight.has(sessionId)) return "上一次压缩还没结束，已跳过本次请求。";
      if (turnCount < FEWEST_TURNS)
        return `当前会话只有 ${turnCount} 轮有效对话，压缩没有收益，已跳过。继续对话后再压缩。`;
      if (recent.filter((one) => one.sessionId === sessionId).length < MOST_IN_WINDOW) return undefined;
      return `最近 ${WINDOW_MINUTES} 分钟内已连续压缩 ${MOST_IN_WINDOW} 次，暂时跳过本次压缩以免反复压缩。继续对话，稍后再试。`;
    },

    /** `compact` says whether it has compacted anything; only that counts. */
    async during(sessionId: string, compact: () => Promise<boolean>): Promise<void> {
      inFlight.add(sessionId);
      try {
        if (await compact()) recent.push({ sessionId, at: now() });
      } finally {
        inFlight.delete(sessionId);
      }
    },
  };
}

export type ManualCompactionGuard = ReturnType<typeof createManualCompactionGuard>;
