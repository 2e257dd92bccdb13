/*
 * Greets the person by the local hour, by name if there is one, and shows a tip above whatever
 * children it is given.
 */
import { useAtomValue } from "jotai";
import { Info } from "lucide-react";
import { useState, type ReactNode } from "react";
import { platform } from "../../lib/platform";
import { userProfileAtom } from "../../state/user-profile";
import { greetingForHour, pickWelcomeTip } from "./greeting";

interface WelcomeProps {
  mode?: "chat" | "agent";
  children?: ReactNode;
}

/** What a conversation shows before its first message. */
export function WelcomeEmptyState({ mode, children }: WelcomeProps) {
  const { userName } = useAtomValue(userProfileAtom);
  // Worked out on each render, so it follows the clock only when something else renders it.
  const greeting = greetingForHour(new Date().getHours());
  // Drawn once for each mount; otherwise every render would show another tip. A later change of
  // mode keeps the first one.
  const [tip] = useState(() => pickWelcomeTip(platform(), mode));
  return (
    <div className="flex flex-1 animate-appear flex-col items-center justify-center gap-3 text-center">
      {/* Who has not told their name is greeted without one. */}
      <h2 className="text-greeting font-medium">{userName ? `${userName}，${greeting}` : greeting}</h2>
      <p className="text-balance text-muted-foreground">
        <Info aria-hidden className="mr-1.5 inline size-4 align-text-bottom" />
        {tip}
      </p>
      {children}
    </div>
  );
}
