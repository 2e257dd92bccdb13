/*
 * Lists the configured prompts in a menu and writes the picked id to the conversation's own
 * choice, so other conversations keep theirs. The last item opens the sidebar for editing and
 * moves the focus there.
 */
import { useAtomValue, useSetAtom } from "jotai";
import { MessageSquareQuote, Pencil } from "lucide-react";
import { flushSync } from "react-dom";
import { IconButton } from "../../../ui/icon-button";
import { Menu, MenuCheckItem, MenuDivider, MenuItem } from "../../../ui/menu";
import { PromptMarks } from "../../../controls/prompts/prompt-marks";
import { promptName, systemPromptConfigAtom } from "../../../state/prompts/prompt-state";
import { focusSelectedPrompt, promptChoiceOf, promptSidebarOpenAtom, useChosenPrompt } from "./prompt-choice";

/** Which prompt goes before a conversation's messages. */
export function SystemPromptSelector({ conversationId }: { conversationId: string }) {
  const { prompts, defaultPromptId } = useAtomValue(systemPromptConfigAtom);
  // This is the prompt in effect, so the default is checked even while the stored choice is blank.
  const chosen = useChosenPrompt(conversationId);
  const choose = useSetAtom(promptChoiceOf(conversationId));
  const setSidebarOpen = useSetAtom(promptSidebarOpenAtom);
  return (
    <Menu
      align="end"
      trigger={
        <IconButton
          data-prompt-selector
          label={`提示词: ${promptName(chosen)}`}
          tooltipSide="bottom"
          icon={<MessageSquareQuote />}
        />
      }
    >
      {prompts.map((prompt) => (
        <MenuCheckItem
          key={prompt.id}
          checked={prompt.id === chosen.id}
          onChange={() => choose(prompt.id)}
          trailing={<PromptMarks isBuiltin={prompt.isBuiltin} isDefault={prompt.id === defaultPromptId} />}
        >
          {promptName(prompt)}
        </MenuCheckItem>
      ))}
      <MenuDivider />
      <MenuItem
        icon={<Pencil />}
        onSelect={() => {
          // React would otherwise render the sidebar only after this handler: the query for the
          // selected prompt would find no element, and the focus would stay behind.
          flushSync(() => setSidebarOpen(true));
          focusSelectedPrompt();
        }}
      >
        编辑提示词
      </MenuItem>
    </Menu>
  );
}
