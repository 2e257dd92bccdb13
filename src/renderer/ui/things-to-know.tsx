/** What a person should know about something that has worked all the same. Many of them stay folded up. */
export function ThingsToKnow({ texts }: { texts: readonly string[] }) {
  if (texts.length === 0) return null;
  return (
    <details open={texts.length <= 3} className="text-caption text-muted-foreground">
      <summary className="cursor-default">有 {texts.length} 点需要留意</summary>
      <ul className="mt-1 flex max-h-48 list-disc flex-col gap-1 overflow-y-auto pl-5 select-text">
        {texts.map((text) => (
          <li key={text} className="wrap-anywhere">
            {text}
          </li>
        ))}
      </ul>
    </details>
  );
}
