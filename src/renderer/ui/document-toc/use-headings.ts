/*
 * Keeps React state in step with the headings in a container and with the one the reader is at.
 * `useDocumentHeadings` scans on timers and again after the DOM changes. `useActiveHeading`
 * observes the elements of that list and starts over whenever it gets another array, so the list
 * keeps its identity while nothing in it differs.
 */
import { useEffect, useState, type RefObject } from "react";
import { areSameHeadings, headingAt, headingsIn, type DocumentHeading } from "./collect-headings";

/** Some documents draw their parts late. */
const LATE_SCANS_MS = [0, 240, 600];
const QUIET_MS = 120;

type Container = RefObject<HTMLElement | null>;

/** The headings of the document in the container, for as long as it is there. */
export function useDocumentHeadings(container: Container, contentKey: string, isEnabled: boolean) {
  const [headings, setHeadings] = useState<readonly DocumentHeading[]>([]);
  useEffect(() => {
    const element = container.current;
    if (!isEnabled || !element) return;
    let frame = 0;
    let quiet: number | undefined;
    const scan = () =>
      setHeadings((before) => {
        // This may write ids to the elements. The observer below watches child nodes and not
        // attributes, so a scan does not set off the next one.
        const found = headingsIn(element);
        return areSameHeadings(before, found) ? before : found;
      });
    const changes = new MutationObserver(() => {
      // Each change restarts the wait, so a burst of them leads to one scan after 120 ms of quiet.
      clearTimeout(quiet);
      quiet = window.setTimeout(() => {
        cancelAnimationFrame(frame);
        frame = requestAnimationFrame(scan);
      }, QUIET_MS);
    });
    changes.observe(element, { childList: true, subtree: true });
    const late = LATE_SCANS_MS.map((delay) => window.setTimeout(scan, delay));
    return () => {
      changes.disconnect();
      for (const timer of [...late, quiet]) clearTimeout(timer);
      cancelAnimationFrame(frame);
      setHeadings([]);
    };
  }, [container, contentKey, isEnabled]);
  return headings;
}

export function useActiveHeading(container: Container, headings: readonly DocumentHeading[]): string | undefined {
  const [active, setActive] = useState<string>();
  useEffect(() => {
    const root = container.current;
    if (!root || headings.length === 0) return;
    const inView = new Set<Element>();
    const update = () => {
      const { top } = root.getBoundingClientRect();
      setActive(headingAt(headings, inView, ({ element }) => element.getBoundingClientRect().top <= top + 1));
    };
    const observer = new IntersectionObserver(
      (entries) => {
        // The observer reports only targets whose state has changed, so the set has to carry the
        // others over from earlier calls.
        for (const { target, isIntersecting } of entries) inView[isIntersecting ? "add" : "delete"](target);
        update();
      },
      { root, rootMargin: "0px 0px -70% 0px", threshold: 0 },
    );
    for (const { element } of headings) observer.observe(element);
    update();
    return () => {
      observer.disconnect();
      setActive(undefined);
    };
  }, [container, headings]);
  return active;
}
