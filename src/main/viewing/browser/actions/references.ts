/** The elements that an agent has seen, under the names by which it speaks of them. They live until it looks again. */
import type { SoughtElement } from "../page/frames";
import { assertGoesOn } from "../page/limits";
import { kindOfTarget } from "./target-kind";

interface SeenElement extends Omit<SoughtElement, "isHarmless"> {
  readonly role: string;
  readonly name: string;
  readonly editable: boolean;
}

export interface ElementRef extends SeenElement, SoughtElement {
  readonly ref: string;
  /** As traces and messages call it. */
  readonly label: string;
}

export interface References {
  readonly generation: number;
  renew(elements: readonly SeenElement[]): ElementRef[];
  /** The page shows something else now, or nobody knows what. */
  invalidate(): void;
  resolve(ref: string): ElementRef;
  /** What it returns fails when the agent is stopped, or no longer knows what the page shows. */
  guard(signal: AbortSignal): () => void;
  /** A click was sent, and nobody saw what came of it. */
  markUncertain(ref: string): void;
  assertCertain(ref: string): void;
}

export function createReferences(): References {
  let generation = 0;
  let refs = new Map<string, ElementRef>();
  const uncertain = new Set<string>();

  return {
    get generation() {
      return generation;
    },
    renew(elements) {
      generation += 1;
      uncertain.clear();
      const named = elements.map((element, index): ElementRef => {
        const { role, name } = element;
        const label = name ? `${role}「${name.slice(0, 80)}」` : role;
        const isHarmless = element.editable || kindOfTarget(element) !== "non-retryable";
        return { ...element, ref: `r${generation}-${index + 1}`, label, isHarmless };
      });
      refs = new Map(named.map((element) => [element.ref, element]));
      return named;
    },
    invalidate: () => void (refs = new Map<string, ElementRef>()),
    resolve(ref) {
      const element = refs.get(ref);
      if (!element) throw new Error(`元素引用 ${ref} 已失效：页面已变化，或已有新的观察。请重新调用 BrowserObserve。`);
      return element;
    },
    guard(signal) {
      const seen = refs;
      return () => {
        assertGoesOn(signal);
        if (refs !== seen) throw new Error("页面在操作期间已变化，请重新调用 BrowserObserve。");
      };
    },
    markUncertain: (ref) => void uncertain.add(ref),
    assertCertain(ref) {
      if (uncertain.has(ref)) {
        throw new Error("上一次点击已发送但结果未知；请先重新调用 BrowserObserve，确认页面状态后再决定是否操作。");
      }
    },
  };
}

export const isGone = ({ label }: ElementRef): Error =>
  new Error(`页面已重新绘制，找不到原来的${label}。请重新调用 BrowserObserve。`);
