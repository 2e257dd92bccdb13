/** What can be done with a message of the session, from the row of buttons under it. */
import type { ReactNode } from "react";
import type { MessageControls, PromptControlProps, TurnControlProps } from "../../timeline";
import { ExplorePassageButton, ForkControls } from "./forks/fork-controls";
import { PromptEditor } from "./rewind/prompt-editor";
import { PromptRewindButtons, TurnRewindButton } from "./rewind/rewind-buttons";
import { rewindStateOf } from "./rewind/rewind-state";

/** Out of sight and reach while the session is busy. Every message has some: to make them anew would hold up each turn. */
function WhenIdle({ children }: { children: ReactNode }) {
  return <div className="flex items-center gap-0.5 in-data-busy:[content-visibility:hidden]">{children}</div>;
}

function Turn(turn: TurnControlProps) {
  return (
    <WhenIdle>
      <TurnRewindButton {...turn} />
      <ForkControls {...turn} />
    </WhenIdle>
  );
}

function Prompt(prompt: PromptControlProps) {
  return (
    <WhenIdle>
      <PromptRewindButtons {...prompt} />
    </WhenIdle>
  );
}

export function messageControlsOf(sessionId: string): MessageControls {
  return {
    sessionId,
    Turn,
    Prompt,
    Passage: ExplorePassageButton,
    PromptEditor,
    editedUuid: rewindStateOf(sessionId).editedUuid,
  };
}
