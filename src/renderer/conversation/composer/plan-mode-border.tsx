/** A dashed outline in place of the box's border. A drawing, since CSS does not let one choose the dashes. */
export function PlanModeBorder() {
  return (
    <svg aria-hidden className="pointer-events-none absolute inset-0 z-10 size-full overflow-visible">
      <rect
        width="100%"
        height="100%"
        strokeWidth={2}
        strokeDasharray="9 7"
        strokeLinecap="round"
        className="plan-mode-stroke fill-none stroke-primary/45 [rx:calc(var(--radius)+4px)]"
      />
    </svg>
  );
}
