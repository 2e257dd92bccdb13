/*
 * Shows lists and what stands in for them or around them: empty, loading and failed states, tabs,
 * notices, progress, avatars and badges. Only the chosen tab and the chosen model are state; the
 * rest has fixed props. The rows of the selection list are made from the models of the choices
 * samples.
 */
import { useState } from "react";
import { FileText, MessageSquarePlus, Plug } from "lucide-react";
import { Badge } from "../../../src/renderer/ui/badge";
import { Button } from "../../../src/renderer/ui/button";
import { EmptyState } from "../../../src/renderer/ui/empty-state";
import { SettingGroup } from "../../../src/renderer/ui/setting-group";
import { SkeletonRows } from "../../../src/renderer/ui/skeleton";
import { StatusNotice } from "../../../src/renderer/ui/status-notice";
import { Disclosure } from "../../../src/renderer/ui/disclosure";
import { Notice } from "../../../src/renderer/ui/notice";
import { Progress } from "../../../src/renderer/ui/progress";
import { SelectionList } from "../../../src/renderer/ui/selection-list";
import { Tabs } from "../../../src/renderer/ui/tabs";
import { UserAvatar } from "../../../src/renderer/ui/user-avatar";
import { models } from "./choices";
import { Section, Specimens } from "./section";

export function Lists() {
  // Starts on one of the three tab values. The content below does not depend on it, so switching
  // tabs moves the selection and leaves the same list in place.
  const [tab, setTab] = useState("files");
  // Has to be among the rows shown for one of them to be selected. The list takes the first five
  // models, "model-1" to "model-5", so "model-3" is its third row.
  const [model, setModel] = useState("model-3");
  // The rows are built on each render: every model is copied with its own fields and given an icon
  // and a badge that repeats its value, so the shared array stays unchanged. The text for an empty
  // list is passed too, though five rows are there. Progress is shown once with a number, 0.42,
  // and once with null, for work whose share done is not known. One StatusNotice has isLoading and
  // the other a retry handler, to show waiting and failure under each other.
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
      <Tabs
        label="项目"
        tabs={[
          { value: "files", label: "文件" },
          { value: "changes", label: "改动" },
          { value: "history", label: "历史记录" },
        ]}
        value={tab}
        onChange={setTab}
      >
        <SettingGroup>
          <SelectionList
            label="模型"
            items={models
              .slice(0, 5)
              .map((item) => ({ ...item, icon: <FileText />, trailing: <Badge>{item.value}</Badge> }))}
            value={model}
            onChange={setModel}
            empty={<EmptyState title="没有文件" />}
          />
        </SettingGroup>
      </Tabs>
      <Notice title="渠道文件来自更新的版本">请先更新 Riziro。现在可以照常对话，但不能修改渠道。</Notice>
      <Notice tone="success">连接成功，用时 320 毫秒。</Notice>
      <Notice tone="warning">这个地址没有加密，API Key 会以明文发送。</Notice>
      <Notice tone="danger" title="API Key 不正确" actions={<Button size="small">重新填写</Button>}>
        服务返回 401。请检查 Key 是否完整，以及它是否属于这个服务端点。
      </Notice>
      <Disclosure title="高级设置">
        <p className="text-control text-muted-foreground">这里是很少有人需要的内容。</p>
      </Disclosure>
      <Progress label="正在备份" value={0.42} />
      <Progress label="正在连接" value={null} />
      <Specimens name="头像">
        <UserAvatar avatar="墨" />
        <UserAvatar avatar="竹" size={28} onClick={() => {}} />
      </Specimens>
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
