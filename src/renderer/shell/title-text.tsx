import type { ReactNode } from "react";

/** What tells a fork from its original. */
const FORK_MARKS = /(?: \(fork\))+$/;

interface TitleTextProps {
  title: string;
  className?: string;
  /** The title without its end, where that is more than plain text. */
  draw?(title: string): ReactNode;
}

/** The title of a session in one line. When it is too long its end still shows whether it is a fork. */
export function TitleText({ title, className = "", draw = (text) => text }: TitleTextProps) {
  const end = FORK_MARKS.exec(title)?.[0];
  if (!end) return <span className={`min-w-0 one-line ${className}`}>{draw(title)}</span>;
  return (
    <span data-whole-text className={`flex min-w-0 ${className}`}>
      <span className="min-w-0 one-line">{draw(title.slice(0, -end.length))}</span>
      <span className="one-line max-w-[max(50%,3.5em)] shrink-0 whitespace-pre">{end}</span>
    </span>
  );
}
