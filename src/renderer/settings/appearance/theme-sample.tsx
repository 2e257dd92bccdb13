/** The window in small, in the colours of a theme. The system's theme may be either, so it shows half of each. */
export function ThemeSample({ mode }: { mode: "light" | "dark" | "system" }) {
  return (
    <span aria-hidden className="relative block aspect-8/5">
      <SmallWindow look={mode === "dark" ? "dark-sample" : "light-sample"} />
      {mode === "system" && <SmallWindow look="dark-sample [clip-path:polygon(62%_0,100%_0,100%_100%,38%_100%)]" />}
    </span>
  );
}

function SmallWindow({ look }: { look: string }) {
  const line = "h-1.5 shrink-0 rounded-full bg-foreground/15";
  return (
    <span className={`absolute inset-0 flex bg-card ${look}`}>
      <span className="flex w-1/4 flex-col gap-1.5 border-r border-border bg-background p-2">
        <span className={line} />
        <span className={`${line} w-2/3`} />
        <span className={`${line} w-5/6`} />
      </span>
      <span className="flex flex-1 flex-col gap-1.5 p-2.5">
        <span className="h-3 w-2/5 shrink-0 self-end rounded-xs bg-primary/25" />
        <span className={`${line} w-5/6`} />
        <span className={`${line} w-3/5`} />
        <span className="mt-auto flex shrink-0 justify-end rounded-xs border border-border bg-field p-1">
          <span className="size-2 rounded-full bg-primary" />
        </span>
      </span>
    </span>
  );
}
