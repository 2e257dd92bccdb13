/*
 * Gives the chat service one function for each kind of stream event, all bound to the window that
 * asked.
 */
import type { DesktopWindow, PageMessages } from "@riziro/desktop";
import type { ArgumentsOf, PushName } from "@riziro/shared/messages";
import type { ReplyReader } from "./service";

/** The window that asked reads the reply; once it is closed, all others do. */
export function replyReaderFor(window: DesktopWindow, messages: PageMessages): ReplyReader {
  // The window's state is read at each push, so closing it in the middle of a reply redirects the
  // rest.
  const push =
    <Name extends PushName>(name: Name) =>
    (...payload: ArgumentsOf<Name>): void =>
      window.isClosed ? messages.sendToAll(name, ...payload) : window.send(name, ...payload);
  return {
    asked: push("chat:stream:user"),
    text: push("chat:stream:chunk"),
    reasoning: push("chat:stream:reasoning"),
    toolActivity: push("chat:stream:tool-activity"),
    complete: push("chat:stream:complete"),
    failed: push("chat:stream:error"),
  };
}
