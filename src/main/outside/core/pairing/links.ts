/** Invitations that somebody opens as a link. */
import type { DesktopRuntime, DesktopWindow } from "@riziro/desktop";
import { foreignName, messageOf } from "@riziro/shared";
import { isInvitationLink, readInvitation, type CoreInvitation } from "@riziro/shared/core";
import type { CoreTarget } from "@riziro/shared/core-target";

interface PairingLinkPorts {
  dialogs: Pick<DesktopRuntime["dialogs"], "showMessage">;
  /** In front of which the person is asked. */
  window(): DesktopWindow | undefined;
  /** This very Core, with its key, is already one of the person's. */
  isPaired(invitation: CoreInvitation): boolean;
  /** And works with it from now on. */
  pair(link: string): Promise<CoreTarget>;
}

/**
 * Links pass from hear to follow, either at once or, before begin, by way of the waiting set. Each
 * is read, confirmed if its Core is new, and then paired; failures end in a dialog and do not
 * reach the caller.
 */
export function createPairingLinks({ dialogs, window, isPaired, pair }: PairingLinkPorts) {
  /** Before the start is over nobody can be asked. */
  let waiting: Set<string> | undefined = new Set();

  // The single button is a default that the message can override, as the question in confirm does.
  // Without a window the key is left out altogether.
  function tell(message: Omit<Parameters<typeof dialogs.showMessage>[0], "window">): Promise<number> {
    const parent = window();
    return dialogs.showMessage({ buttons: ["知道了"], ...message, ...(parent && { window: parent }) });
  }

  async function follow(link: string): Promise<void> {
    let invitation: CoreInvitation;
    try {
      invitation = readInvitation(link);
    } catch (error) {
      console.warn("[Core] 配对深链无效：", messageOf(error));
      await tell({ kind: "warning", title: "配对链接无效", text: `无法使用该配对链接\n\n${messageOf(error)}` });
      return;
    }
    // A Core that is paired already skips the question but is still handed to pair, which switches
    // to it.
    if (!isPaired(invitation) && !(await confirm(invitation))) return console.info("[Core] 用户取消配对深链");
    try {
      const { coreId } = await pair(link);
      console.info("[Core] 已通过配对深链接入内核：", coreId);
    } catch (error) {
      console.error("[Core] 配对深链失败：", error);
      await tell({ kind: "error", title: "配对失败", text: `未能配对到该内核\n\n${messageOf(error)}` });
    }
  }

  async function confirm({ name }: CoreInvitation): Promise<boolean> {
    const consequences = "配对后，后续会话、消息与附件会发送到该内核。只在信任链接来源时继续。";
    // Button 0 agrees. Both the default and the cancel button are 1, so closing the dialog or
    // pressing Enter declines.
    const answer = await tell({
      kind: "warning",
      title: "配对 Core",
      text: `是否配对并切换到新的内核？${name && `\n「${foreignName(name)}」`}\n\n${consequences}`,
      buttons: ["配对并切换", "取消"],
      defaultButton: 1,
      cancelButton: 1,
    });
    return answer === 0;
  }

  // Catches what follow lets through, such as a dialog that fails to show, which would otherwise
  // be an unhandled rejection.
  const open = (link: string) =>
    void follow(link).catch((error: unknown) => console.error("[Core] 配对深链处理异常：", error));

  return {
    hear({ args }: { args: readonly string[] }): void {
      for (const link of args.filter(isInvitationLink)) {
        if (waiting) waiting.add(link);
        else open(link);
      }
    },
    // A second call does nothing, as the set is gone by then. The links that waited are opened
    // without waiting for one another.
    begin(): void {
      waiting?.forEach(open);
      waiting = undefined;
    },
  };
}
