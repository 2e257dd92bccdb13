/*
 * Shows folded instructions for creating a Feishu app by hand, with a button that copies the
 * permission configuration. One table of scopes feeds both the copied JSON and the readable list,
 * so the two can't drift apart. The JSON is built once when the module loads; the only state is
 * whether the list is unfolded.
 */
import { useState } from "react";
import { Button } from "../../../../ui/button";
import { Disclosure } from "../../../../ui/disclosure";
import { ExternalLink } from "../../../../ui/external-link";
import { CopyButton } from "../../../../ui/copy-button";

/**
 * The scope names go into the JSON in this order, all under `tenant`, while `user` stays an empty
 * array. The first two rows give `"tenant": ["im:message", "im:message:send_as_bot", …]`. The
 * purposes are for reading only and never reach the copied text, so they can be reworded freely,
 * whereas a changed scope name changes what the user pastes into the platform. Each name is also
 * the React key of its list item and must therefore occur once.
 */
const scopes: readonly [scope: string, purpose: string][] = [
  ["im:message", "获取与发送单聊、群组消息"],
  ["im:message:send_as_bot", "以机器人身份发送消息"],
  ["im:message.p2p_msg:readonly", "接收用户发给机器人的单聊消息"],
  ["im:message.group_at_msg:readonly", "接收群聊中 @机器人 的消息"],
  ["im:message.group_msg", "接收群聊所有用户消息（配合 im:chat 实现仅你和 Bot 的群免 @ 续聊、群聊上下文）"],
  ["im:message.reactions:write_only", "为消息添加状态表情（如⌨️/✅），让用户感知 Bot 正在处理 / 已完成"],
  ["im:chat", "创建群 + 读取/更新群基础信息（群名、简介、真人数量等；免 @ 续聊靠它判断群里只有你和 Bot）"],
  ["im:chat.members:read", "获取群成员列表（支持 @某人）"],
  ["im:chat.members:write_only", "添加 / 移除群成员（Bot 主动拉人入群）"],
  ["im:chat.managers:write_only", "指定 / 移除群管理员"],
  ["im:chat.announcement:write_only", "更新群公告（把任务进度挂到公告里）"],
  ["im:chat.tabs:write_only", "操作群会话标签页"],
  ["im:chat.top_notice:write_only", "设置群置顶消息"],
  ["im:resource", "获取消息中的资源文件（图片、文档等）"],
  ["contact:contact.base:readonly", "获取用户基本信息（群聊发送者名称）"],
  ["drive:drive", "云文档评论 @Bot 时读取与回复（支持文档协作场景）"],
  ["wiki:wiki", "解析知识库链接的真实文档（@Bot 在 wiki 文档评论时使用）"],
];
/** As the platform's own page takes them. */
const configuration = JSON.stringify({ scopes: { tenant: scopes.map(([scope]) => scope), user: [] } }, null, 2);

/** For who makes the app by hand. */
export function PermissionGuide() {
  // Governs only the readable list. The copy button works whether the list is open or not, because
  // `configuration` doesn't depend on this state.
  const [isListed, setIsListed] = useState(false);
  return (
    <Disclosure title="手动创建飞书应用">
      <ol className="flex list-decimal flex-col gap-3 pl-5 text-control">
        <li>
          在<ExternalLink href="https://open.feishu.cn/app">飞书开放平台</ExternalLink>
          创建企业自建应用，在“添加应用能力”里添加机器人。
        </li>
        <li>点“使用已有 Bot”，填入应用“凭证与基础信息”里的 App ID 和 App Secret，然后保存。</li>
        <li>在“事件与回调”里把订阅方式设为长连接，并添加“接收消息”事件。</li>
        <li>
          <div className="flex flex-col items-start gap-2">
            <span className="font-medium">配置权限</span>
            <span className="text-muted-foreground">
              进入「权限管理」页面，点击下方按钮复制权限配置 JSON， 在飞书开放平台点击右上角「
              <strong className="font-medium text-foreground">批量开通权限</strong>」按钮，把 JSON
              粘贴进去即可一次性添加所有权限。
            </span>
            <span className="flex flex-wrap gap-2">
              <CopyButton
                text={configuration}
                label="一键复制权限配置 JSON"
                copiedLabel="已复制到剪贴板"
                notice="权限配置已复制到剪贴板"
              />
              <Button kind="quiet" aria-expanded={isListed} onClick={() => setIsListed(!isListed)}>
                {isListed ? "收起权限明细" : "查看每个权限的作用"}
              </Button>
            </span>
            {isListed && (
              <ul className="flex flex-col gap-1 font-mono text-caption text-muted-foreground select-text">
                {scopes.map(([scope, purpose]) => (
                  <li key={scope}>
                    {scope} — {purpose}
                  </li>
                ))}
              </ul>
            )}
          </div>
        </li>
        <li>创建版本并发布，等管理员审核通过。</li>
      </ol>
    </Disclosure>
  );
}
