type TargetKind = "safe-retry" | "non-retryable" | "other";

const irreversible =
  /提交|支付|付款|购买|下单|结算|预订|订购|订阅|转账|删除|移除|清空|发送|发布|评论|回复|确认|确定|同意|授权|注册|注销|退出|加入|添加|submit|pay|buy|purchase|order|check ?out|book|subscribe|transfer|delete|remove|clear|send|post|publish|reply|confirm|accept|agree|authorize|sign ?(up|out)|log ?out|add/i;

/** By the words on it. */
export const isIrreversible = (name: string): boolean => irreversible.test(name);

/** Only what opens or shows something may be clicked once more; a second click on a switch would take the first back. */
export function kindOfTarget({ role, name }: { role: string; name: string }): TargetKind {
  if (isIrreversible(name)) return "non-retryable";
  return /^(button|link|tab|menuitem|treeitem|combobox)$/.test(role) ? "safe-retry" : "other";
}
