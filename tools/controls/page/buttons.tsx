/*
 * Lays out samples of Button and IconButton in four groups, so that their looks can be compared
 * side by side. The groups go from the kinds and the danger tone, through icons and the small
 * size, to busy and disabled. No state is kept: each look comes from fixed props, and a click at
 * most runs a handler that does nothing.
 */
import { FolderOpen, Pencil, Plus, RefreshCw, Trash2 } from "lucide-react";
import { Button } from "../../../src/renderer/ui/button";
import { IconButton } from "../../../src/renderer/ui/icon-button";
import { Section, Specimens } from "./section";

/**
 * Shared by the samples of the first three groups, so that they are rendered with a handler while
 * a click changes nothing. The busy and disabled samples are given no handler.
 */
const act = () => {};

export function Buttons() {
  // Kind and tone are separate props and can be combined: the last button of the first group sets
  // primary and danger together. An IconButton has no text child, so its wording comes through
  // label.
  return (
    <Section title="按钮">
      <Specimens name="下一步、普通、安静、危险">
        <Button kind="primary" onClick={act}>
          保存并离开
        </Button>
        <Button onClick={act}>取消</Button>
        <Button kind="quiet" onClick={act}>
          稍后再说
        </Button>
        <Button tone="danger" onClick={act}>
          断开连接
        </Button>
        <Button kind="primary" tone="danger" onClick={act}>
          删除渠道
        </Button>
      </Specimens>
      <Specimens name="带图标">
        <Button kind="primary" icon={<Plus />} onClick={act}>
          添加渠道
        </Button>
        <Button icon={<RefreshCw />} onClick={act}>
          获取模型
        </Button>
        <Button kind="quiet" icon={<FolderOpen />} onClick={act}>
          打开文件夹
        </Button>
        <IconButton label="编辑" icon={<Pencil />} onClick={act} />
        <IconButton label="删除" icon={<Trash2 />} tone="danger" onClick={act} />
      </Specimens>
      <Specimens name="小">
        <Button size="small" kind="primary" onClick={act}>
          重试
        </Button>
        <Button size="small" onClick={act}>
          测试连接
        </Button>
        <Button size="small" kind="quiet" icon={<Plus />} onClick={act}>
          添加模型
        </Button>
        <IconButton size="small" label="编辑" icon={<Pencil />} onClick={act} />
      </Specimens>
      <Specimens name="忙碌、停用">
        <Button kind="primary" isBusy>
          正在测试
        </Button>
        <Button icon={<RefreshCw />} isBusy>
          获取模型
        </Button>
        <Button isBusy>处理中…</Button>
        <IconButton label="刷新" icon={<RefreshCw />} isBusy />
        <Button kind="primary" disabled>
          保存
        </Button>
        <Button disabled>取消</Button>
        <Button kind="quiet" disabled>
          稍后
        </Button>
        <IconButton label="删除" icon={<Trash2 />} disabled />
      </Specimens>
    </Section>
  );
}
