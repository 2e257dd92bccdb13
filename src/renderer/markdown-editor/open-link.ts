import type { FileAccess } from "@riziro/shared/messages";
import { openOutside } from "../attachments";
import { desktopAPI } from "../lib/desktop-api";
import { failureText } from "../lib/failure-text";
import { goToHeading } from "../lib/heading-links";
import { addressOfLink } from "../lib/link-address";
import { toast } from "../lib/toast";
import { fileAtAddress } from "../timeline";

/** Follows a link to a page, a mail address, a heading or a file, or opens a file that the text names. */
export function openLinkAt(target: Element, access: FileAccess = {}): void {
  const link = target.closest<HTMLElement>("a[data-address], [data-file]");
  if (!link) return;
  const address = link.dataset.file ?? addressOfLink(link);
  if (address.startsWith("#")) return goToHeading(address, link);
  if (!/^(?:https?|mailto):/i.test(address)) {
    const file = fileAtAddress(address);
    if (file) void openOutside(file.path, access);
    return;
  }
  desktopAPI.openExternal(address).catch((error: unknown) => {
    toast.error("没能打开链接", { description: failureText(error) });
  });
}
