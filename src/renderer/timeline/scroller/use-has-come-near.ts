import { useEffect, useState, type RefObject } from "react";

/** True from the moment the element is within two screens of what the reader sees. What is costly waits for it. */
export function useHasComeNear(element: RefObject<Element | null>): boolean {
  const [isNear, setIsNear] = useState(false);
  useEffect(() => {
    if (isNear || !element.current) return;
    const sight = new IntersectionObserver(
      (entries) => entries.some((each) => each.isIntersecting) && setIsNear(true),
      {
        root: element.current.closest(".riziro-scroll-region"),
        rootMargin: "200% 0px",
      },
    );
    sight.observe(element.current);
    return () => sight.disconnect();
  }, [element, isNear]);
  return isNear;
}
