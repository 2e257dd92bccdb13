/** What can be done with a message of the session, from the row of buttons under it. */
import type { MessageControls, TurnControlProps } from "../../timeline";
import { ExplorePassageButton, ForkControls } from "./forks/fork-controls";
import { PromptEditor } from "./rewind/prompt-editor";
import { PromptRewindButtons, TurnRewindButton } from "./rewind/rewind-buttons";
import { rewindStateOf } from "./rewind/rewind-state";

function Turn(turn: TurnControlProps) {
  return (
    <>
      <TurnRewindButton {...turn} />
      <ForkControls {...turn} />
    </>
  );
}

export function messageControlsOf(sessionId: string): MessageControls {
  return {
    sessionId,
    Turn,
    Prompt: PromptRewindButtons,
    Passage: ExplorePassageButton,
    PromptEditor,
    editedUuid: rewindStateOf(sessionId).editedUuid,
  };
}
