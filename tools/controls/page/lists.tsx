import { MessageSquarePlus, Plug } from "lucide-react";
import { Badge } from "../../../src/renderer/ui/badge";
import { Button } from "../../../src/renderer/ui/button";
import { EmptyState } from "../../../src/renderer/ui/empty-state";
import { SettingGroup } from "../../../src/renderer/ui/setting-group";
import { SkeletonRows } from "../../../src/renderer/ui/skeleton";
import { StatusNotice } from "../../../src/renderer/ui/status-notice";
import { Section, Specimens } from "./section";

export function Lists() {
  return (
    <Section title="列表">
      <SettingGroup>
        <EmptyState
          icon={<Plug />}
          title="还没有模型渠道"
          description="添加一个渠道，粘贴 API Key，就可以开始对话。"
          action={
            <Button kind="primary" icon={<MessageSquarePlus />}>
              添加渠道
            </Button>
          }
        />
      </SettingGroup>
      <SettingGroup>
        <SkeletonRows />
      </SettingGroup>
      <SettingGroup>
        <StatusNotice isLoading message="正在读取渠道…" />
        <StatusNotice message="渠道文件无法读取：磁盘已满" onRetry={() => {}} />
      </SettingGroup>
      <Specimens name="标记">
        <Badge>默认</Badge>
        <Badge tone="primary">新</Badge>
        <Badge tone="success">已连接</Badge>
        <Badge tone="warning">实验</Badge>
        <Badge tone="danger">已失效</Badge>
      </Specimens>
    </Section>
  );
}
