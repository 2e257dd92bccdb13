import { Toaster } from "sonner";

const distanceFromCorner = 96;

/** The place where short notices appear; `toast` of the same library shows one from anywhere in the page. */
export function NoticeStack() {
  return (
    <Toaster
      position="top-right"
      offset={distanceFromCorner}
      mobileOffset={distanceFromCorner}
      containerAriaLabel="通知"
      closeButton
      toastOptions={{ closeButtonAriaLabel: "关闭通知" }}
    />
  );
}
