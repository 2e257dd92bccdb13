import { useEffect, useState, type RefObject } from "react";

/** Whether the element is within two screens of what the reader sees: what is costly is there only then. */
export function useIsNear(element: RefObject<Element | null>, isForGood = false): boolean {
  const [isNear, setIsNear] = useState(false);
  const isSettled = isNear && isForGood;
  useEffect(() => {
    if (isSettled || !element.current) return;
    const sight = new IntersectionObserver((entries) => setIsNear(entries.at(-1)!.isIntersecting), {
      root: element.current.closest(".riziro-scroll-region"),
      rootMargin: "200% 0px",
    });
    sight.observe(element.current);
    return () => sight.disconnect();
  }, [element, isSettled]);
  return isNear;
}

/** True from the moment it is near. */
export const useHasComeNear = (element: RefObject<Element | null>): boolean => useIsNear(element, true);
