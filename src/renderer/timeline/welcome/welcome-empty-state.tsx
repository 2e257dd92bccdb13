import { Lightbulb } from "lucide-react";
import { useState, type ReactNode } from "react";
import { greetingForHour, pickWelcomeTip } from "./greeting";

interface WelcomeProps {
  userName?: string;
  mode?: "chat" | "agent";
  children?: ReactNode;
}

/** What a conversation shows before its first message. */
export function WelcomeEmptyState({ userName, mode, children }: WelcomeProps) {
  const [tip] = useState(() => pickWelcomeTip(document.documentElement.dataset.platform, mode));
  return (
    <div className="flex flex-1 animate-appear flex-col items-center justify-center gap-3 text-center">
      <h2 className="text-greeting font-medium">
        {userName || "用户"}，{greetingForHour(new Date().getHours())}
      </h2>
      <p className="text-balance text-muted-foreground">
        <Lightbulb aria-hidden className="mr-1.5 inline size-4 align-text-bottom" />
        {tip}
      </p>
      {children}
    </div>
  );
}
