/** What can be done with a message of the session, from the row of buttons under it. */
import { atom } from "jotai";
import type { MessageControls, TurnControlProps } from "../../timeline";

function Turn(_turn: TurnControlProps) {
  return (
    <>
      {/* rewind */}

      {/* forks */}
    </>
  );
}

export function messageControlsOf(sessionId: string): MessageControls {
  return { sessionId, Turn, Prompt: () => null, PromptEditor: () => null, editedUuid: atom(undefined) };
}
