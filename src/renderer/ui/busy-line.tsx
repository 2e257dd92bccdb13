/**
 * Runs along the lower edge of a control that is at work. It takes no room, so that the control keeps its width and
 * its neighbours their places; and it comes late, for most work is done before.
 */
export function BusyLine() {
  return (
    <span
      aria-hidden
      className="pointer-events-none absolute inset-0 animate-appear-late overflow-hidden rounded-[inherit]"
    >
      <span className="absolute bottom-0 left-0 h-0.5 w-1/3 animate-wander rounded-full bg-current opacity-70" />
    </span>
  );
}
