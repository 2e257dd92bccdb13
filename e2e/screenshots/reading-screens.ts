/*
 * Photographs chat answers as a reader meets them: an empty chat, rich prose, code with a diagram,
 * and a failure followed by an unfinished reply. The long Markdown texts are scripted replies, and
 * the show functions wait for the parts that are rendered late.
 */
import { ask, messagesOf, send } from "../frame/chat";
import type { Screen } from "./screen";

/**
 * Backslashes are doubled and backticks escaped because this is a template literal. The dollar
 * amounts in the list test that prices are not taken for formulas. The figures are real: 1,000,000
 * / 360 + 1,000,000 × 0.035 / 12 gives the 5,694 of the first payment.
 */
const prose = `先说结论：**等额本金**的总利息更少，但前几年每月还得更多。如果月供不超过收入的 40%，选它更划算。

## 两种方式的差别

| 方式 | 首月还款 | 总利息 | 适合谁 |
| --- | ---: | ---: | --- |
| 等额本息 | 4,490 元 | 61.7 万 | 收入稳定，想让每月支出固定 |
| 等额本金 | 5,694 元 | 52.6 万 | 现在收入较高，可能提前还款 |

等额本息的月供由本金 $P$、月利率 $r$ 和期数 $n$ 决定：

$$M = P \\cdot \\frac{r(1+r)^n}{(1+r)^n - 1}$$

### 签合同之前

1. 问清**提前还款**有没有违约金
   - 多数银行满一年后免收
   - 有的收 $50 到 $200 的手续费
2. 确认利率是否跟随 \`LPR\` 浮动，见[贷款说明](https://example.com/loan)

> 以上按 100 万、30 年、年利率 3.5% 估算，实际以银行为准。`;

const figures = `下面的函数算出每月要还多少：

\`\`\`python
def monthly_payment(principal: float, annual_rate: float, years: int) -> float:
    """等额本息：每月还款额相同。"""
    rate, months = annual_rate / 12, years * 12
    return principal * rate * (1 + rate) ** months / ((1 + rate) ** months - 1)  # 利率为 0 时不适用
\`\`\`

怎么选，可以照这张图走：

\`\`\`mermaid
flowchart LR
  A[算出首月月供] --> B{超过收入四成？}
  B -- 是 --> C[等额本息]
  B -- 否 --> D[等额本金]
\`\`\`

- [x] 比较总利息
- [ ] 向银行确认利率`;

const think = "用户想比较两种还款方式。先给结论，再用表格列出数字，最后提醒合同里容易忽略的条款。";
const question = "贷款 100 万，30 年，等额本息和等额本金哪个更划算？";

export const readingScreens: Screen[] = [
  {
    name: "chat-empty",
    chat: {},
    // The greeting depends on the hour, so any of the four will do.
    show: (page) => page.getByRole("heading", { name: /^(早上好|下午好|晚上好|夜深了)$/ }).waitFor(),
  },
  {
    name: "chat-prose",
    chat: {},
    replies: [{ steps: [{ think }, { say: prose }] }],
    async show(page) {
      await ask(page, question);
      await page.locator(".katex-display").waitFor();
      await page.getByRole("button", { name: "思考过程" }).click();
    },
  },
  {
    name: "chat-figures",
    chat: {},
    replies: [{ steps: [{ say: figures }] }],
    // The picture appears after the diagram has been drawn. The pointer then rests on the answer,
    // so its hover state is in the picture too.
    async show(page) {
      await ask(page, "写个函数，再画张图");
      await page.getByRole("img", { name: "图表" }).waitFor();
      await messagesOf(page, "assistant").hover();
    },
  },
  {
    name: "chat-failed",
    chat: {
      conversations: [{ title: "合同", messages: [`帮我看看这些条款：\n${`${question}\n`.repeat(20)}`, "好的。"] }],
    },
    replies: [
      { refusal: { status: 401, message: "invalid x-api-key" } },
      { steps: [{ say: "这一次可以了，**先说结" }, "silence"] },
    ],
    // The question meets the 401 and the retry gets the second reply. That one stops inside an
    // open bold mark and stays silent, which shows half-written Markdown.
    async show(page) {
      await ask(page, question);
      await send(page, "再试一次");
      await page.getByText("先说结").waitFor();
    },
  },
];
