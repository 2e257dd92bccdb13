import { Globe } from "lucide-react";
import { Button } from "./button";
import { Tooltip } from "./tooltip";

interface OnlineButtonProps {
  isBusy?: boolean;
  onClick(): void;
}

/** For a local web page that needs something from the web. */
export function OnlineButton(props: OnlineButtonProps) {
  return (
    <Tooltip text="在内置浏览器里打开，只让这个网页连接网络；它读不到旁边的其他文件">
      <span className="flex">
        <Button size="small" icon={<Globe />} {...props}>
          联网打开
        </Button>
      </span>
    </Tooltip>
  );
}
