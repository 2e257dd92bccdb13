import { CircleAlert, CircleCheck, Info, TriangleAlert, X } from "lucide-react";
import { Toaster } from "sonner";
import { Spinner } from "./spinner";

const distanceFromCorner = 96;
/** A dialog that has its close button in that corner moves the notices down. */
const offset = {
  top: `max(${distanceFromCorner}px, var(--room-header-end, 0px))`,
  left: distanceFromCorner,
  right: distanceFromCorner,
};

/** The place where short notices appear; `toast` of the same library shows one from anywhere in the page. */
export function NoticeStack() {
  return (
    <Toaster
      position="top-right"
      offset={offset}
      mobileOffset={offset}
      containerAriaLabel="通知"
      closeButton
      icons={{
        success: <CircleCheck />,
        info: <Info />,
        warning: <TriangleAlert />,
        error: <CircleAlert />,
        loading: <Spinner />,
        close: <X />,
      }}
      toastOptions={{
        unstyled: true,
        closeButtonAriaLabel: "关闭通知",
        classNames: {
          toast:
            "pointer-events-auto flex w-(--width) items-start gap-3 rounded-lg bg-popover p-4 font-sans text-control text-foreground shadow-floating duration-150!",
          // In line with the words, where the other icons are.
          loader: "static! transform-none!",
          icon: "flex h-5 shrink-0 items-center *:size-4",
          content: "min-w-0 flex-1",
          title: "font-medium",
          description: "text-muted-foreground",
          actionButton: "shrink-0 cursor-pointer font-medium text-primary hover:underline",
          closeButton:
            "order-last flex size-5 shrink-0 cursor-pointer items-center justify-center rounded-sm text-muted-foreground *:size-4 hover:bg-hover hover:text-foreground",
          success: "*:data-icon:text-success",
          warning: "*:data-icon:text-warning",
          error: "*:data-icon:text-danger",
          info: "*:data-icon:text-primary",
        },
      }}
    />
  );
}
