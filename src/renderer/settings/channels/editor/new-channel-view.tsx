/*
 * Shows the form for a new channel and creates the channel from it. The editor made for the given
 * provider holds the form; the button, Enter in a field and the login all lead to the same
 * `create`. A created channel goes to `onCreated`; otherwise the view stays and the focus moves to
 * a field that is still empty.
 */
import type { Channel } from "@riziro/shared/messages";
import { useAtomValue } from "jotai";
import { useEffect } from "react";
import { Button } from "../../../ui/button";
import { needsKey } from "../form/form-rules";
import { isSubscription } from "../form/form-values";
import { addressFieldId, keyFieldId } from "./access-fields";
import { EditorFrame } from "./editor-frame";
import { modelFieldId } from "./model-list";
import { createNewChannelEditor } from "./new-channel";
import { useEditor } from "./use-editor";

interface NewChannelViewProps {
  provider: string;
  /** Where it is reached, if the person has said so already. */
  address: string | undefined;
  onCreated(channel: Channel): void;
  onBack(): void;
}

export function NewChannelView({ provider, address, onCreated, onBack }: NewChannelViewProps) {
  const editor = useEditor((store) => createNewChannelEditor(store, provider, address));
  const { save, values } = useAtomValue(editor.stateAtom);
  // A refusal is shown only while its `values` are the very object now in the state, so an edit
  // that replaces the values hides it.
  const refusal = useAtomValue(editor.refusalAtom);

  // The key is all that is left to fill in.
  useEffect(() => document.getElementById(keyFieldId)?.focus(), []);

  async function create() {
    const channel = await editor.create();
    // Read again after the wait, because `values` from the render may be older than what `create`
    // left behind. The checks go from address to key to model id, and when none fits, the focus
    // stays where it is.
    const { modelList, values: shown } = editor.read();
    // The form says what is missing, and the focus goes to that field.
    if (channel) onCreated(channel);
    else if (shown.baseUrl.trim() === "") document.getElementById(addressFieldId)?.focus();
    else if (needsKey(shown) && shown.apiKey.trim() === "") document.getElementById(keyFieldId)?.focus();
    else if (modelList.result?.hasNoList && shown.models.length === 0) document.getElementById(modelFieldId)?.focus();
  }
  return (
    <EditorFrame
      editor={editor}
      title="添加渠道"
      onBack={onBack}
      onEnter={() => void create()}
      login={{ signIn: () => void create() }}
      footer={
        <>
          {refusal?.values === values && (
            <p role="alert" className="min-w-0 flex-1 self-center text-control wrap-anywhere text-danger">
              {refusal.reason}
            </p>
          )}
          <Button kind="primary" isBusy={save.isRunning} onClick={() => void create()}>
            {isSubscription(values) ? "登录并添加渠道" : "添加渠道"}
          </Button>
        </>
      }
    />
  );
}
