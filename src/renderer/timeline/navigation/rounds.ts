import type { ListedMessage } from "../one-line/message-line";

/** A question with what follows it before the next one. Only the first round may begin with a reply. */
export interface NavigationRound {
  anchor: ListedMessage;
  reply?: ListedMessage;
}

export interface Rounds {
  rounds: NavigationRound[];
  /** By a message's id, the place of its round. */
  places: ReadonlyMap<string, number>;
}

export function groupNavigationRounds(items: readonly ListedMessage[]): Rounds {
  const rounds: NavigationRound[] = [];
  const places = new Map<string, number>();
  for (const item of items) {
    const last = rounds.at(-1);
    if (!last || item.role === "user") rounds.push({ anchor: item });
    else if (item.role === "assistant") last.reply ??= item;
    places.set(item.id, rounds.length - 1);
  }
  return { rounds, places };
}

/** For each bar the rounds that it stands for, `to` not included: one each, until there are too many. */
export function shareBars(roundCount: number, mostBars: number): { from: number; to: number }[] {
  const length = Math.min(roundCount, mostBars);
  const start = (bar: number) => Math.floor((bar * roundCount) / length);
  return Array.from({ length }, (_, bar) => ({ from: start(bar), to: start(bar + 1) }));
}
