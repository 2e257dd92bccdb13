/** What the provider says when nobody has written a script for it: enough to see every side of a conversation. */
import { AGENT_INTRODUCTION, nextWorkSteps } from "./agent-work";
import { nextBackgroundSteps } from "./background-work";
import { nextDrawingSteps } from "./drawing-work";
import { nextGoalSteps } from "./goal-work";
import { nextPlanningSteps } from "./plan-work";
import type { Question } from "./question";
import type { Script } from "./script";
import { nextShoppingSteps } from "./shopping-work";
import { nextSharedSteps } from "./shared-work";

/**
 * The first word that matches wins, so the order counts: a message with both "代码" and "图" gets the
 * code.
 */
const topics: readonly (readonly [word: RegExp, script: Script])[] = [
  [
    /代码/,
    {
      steps: [
        {
          say: "下面的函数按月份合计支出：\n\n```ts\ninterface Expense {\n  date: string;\n  amount: number;\n}\n\nexport function totalByMonth(expenses: readonly Expense[]): Map<string, number> {\n  const totals = new Map<string, number>();\n  for (const { date, amount } of expenses) {\n    const month = date.slice(0, 7);\n    totals.set(month, (totals.get(month) ?? 0) + amount);\n  }\n  return totals;\n}\n```\n\n调用时传入账目列表，`Map` 会保持月份第一次出现的顺序。",
        },
      ],
    },
  ],
  [
    /公式/,
    {
      steps: [
        {
          say: "每月还款额由本金 $P$、月利率 $r$ 和期数 $n$ 决定：\n\n$$\nM = P \\cdot \\frac{r(1+r)^n}{(1+r)^n - 1}\n$$\n\n利率越高，前几期里利息占的部分越大。",
        },
      ],
    },
  ],
  [
    /图/,
    {
      steps: [
        {
          say: "请假的流程是这样的：\n\n```mermaid\nflowchart TD\n  A[提交申请] --> B{超过三天？}\n  B -- 是 --> C[部门主管审批]\n  B -- 否 --> D[组长审批]\n  C --> E[人事备案]\n  D --> E\n```\n",
        },
      ],
    },
  ],
  [
    /表格/,
    {
      steps: [
        {
          say: "| 城市 | 一月 | 七月 | 适合 |\n| --- | ---: | ---: | --- |\n| 昆明 | 9 °C | 20 °C | 全年 |\n| 哈尔滨 | −18 °C | 23 °C | 看雪 |\n| 广州 | 14 °C | 29 °C | 过冬 |\n",
        },
      ],
    },
  ],
  [/出错/, { refusal: { status: 500, message: "The server had an error while processing your request" } }],
  [/中断/, { steps: [{ say: "这句话还没有说完，连接就" }, "cut"] }],
  [/沉默/, { steps: [{ say: "让我想一想……" }, "silence"] }],
  [/截断/, { steps: [{ say: "这个回答太长了，所以到这里" }, { end: "length" }] }],
  [
    /长文/,
    {
      piecesPerSecond: 200,
      steps: [
        {
          say: Array.from(
            { length: 60 },
            (_, index) =>
              `## 第 ${index + 1} 节\n\n春天播种，夏天除草，秋天收获。每一块地都有自己的脾气，种得久了才知道哪里积水、哪里缺肥。把这些记下来，明年就少走一段弯路。`,
          ).join("\n\n"),
        },
      ],
    },
  ],
];

/**
 * The words offered here must match the patterns that `answerQuestion` tests. "流程图" is caught by
 * "图"; searching and drawing also need their tools in the request.
 */
const introduction = `你好！我是运行在这台电脑上的演示模型，不需要密钥，也不会把任何内容发到网上。

发给我含有下面这些词的消息，可以看到不同的回答：

- **代码**、**公式**、**流程图**、**表格**
- **搜索**：先用“联网搜索”工具查一查，再回答
- **画**：用“AI 图片生成”工具画一张，再说“画里换成……”就改它
- **长文**：边写边滚动
- **出错**、**中断**、**截断**、**沉默**：模型服务遇到问题时的样子

打开“思考”后，我会先说说自己怎么想。

想看我动手做事：点左上角的 **Agent**，发送 **演示**。`;

const afterTools: Script = { steps: [{ say: "查到了。点开上面那一行，可以看到工具返回的内容。" }] };

const thoughts = "用户想了解我能做什么。先看看问题里有没有我认识的词，再决定怎么回答。";

/**
 * Chooses by precedence: a wanted summary, an agent's stories, a call to a tool, then a topic or
 * the introduction. `thinks` puts a thought before the topics, the introduction and the answer
 * after tools, but not before the others.
 */
export function answerQuestion(question: Question, thinks: boolean): Script {
  const { hasToolResults, toolNames } = question;
  if (question.wantsSummary) return { steps: [{ say: "<summary>用户正在试用演示模型。</summary>" }] };
  // Having a shell marks an agent. "Bash" counts, and so does a prefixed name such as
  // "mcp__host__bash".
  const isAgent = toolNames.some((name) => /(^|__)bash$/i.test(name));
  // An agent's message begins with its circumstances and its history; the person's own words come last.
  const text = isAgent ? question.text.trim().split("\n").at(-1)! : question.text;
  // Each returns undefined for a message that isn't its own. If two claim one, the earlier in this
  // list wins.
  const stories = [
    nextGoalSteps,
    nextSharedSteps,
    nextBackgroundSteps,
    nextPlanningSteps,
    nextShoppingSteps,
    nextDrawingSteps,
  ];
  // `map` asks all of them before `find` picks, so a story must do no harm when its answer is not
  // used.
  const story = isAgent && stories.map((next) => next(question, text)).find(Boolean);
  if (story) return { piecesPerSecond: 60, steps: story };
  if (isAgent && /演示/.test(text)) return { piecesPerSecond: 60, steps: nextWorkSteps(question) };
  // Only before there are tool results. Otherwise each result would lead to the same call again,
  // without end.
  if (!hasToolResults && /画/.test(text) && toolNames.includes("generate_image")) {
    // The flag goes out as the text "true" or "false", not as a boolean.
    const order = { prompt: text, useReferenceImages: String(/改|换/.test(text)) };
    return { piecesPerSecond: 60, steps: [{ say: "我来画。" }, { call: "generate_image", with: order }] };
  }
  if (!hasToolResults && /搜索/.test(text) && toolNames.includes("web_search")) {
    return { piecesPerSecond: 60, steps: [{ say: "我先查一下。" }, { call: "web_search", with: { query: text } }] };
  }
  // Once a tool has answered, the topics are not looked at, even if the message holds one of their
  // words.
  const script = hasToolResults ? afterTools : topics.find(([word]) => word.test(text))?.[1];
  // A script that only refuses has no steps and gets the introduction here. That is never played,
  // since the caller sends the refusal first.
  const steps = script?.steps ?? [{ say: isAgent ? AGENT_INTRODUCTION : introduction }];
  // The script is spread after the default speed, so "长文" keeps its 200 pieces per second. `steps`
  // comes last so that the thought is not lost.
  return { piecesPerSecond: 60, ...script, steps: [...(thinks ? [{ think: thoughts }] : []), ...steps] };
}

/** For requests that want a whole answer at once, as those for titles do. */
export function answerShortly({ text }: Question): string {
  // Serves when the text has no numbered list of messages.
  const lastLine = text.trim().split("\n").at(-1) ?? "";
  // A suggestion for the person's next message leads to the story that has not been seen.
  if (lastLine === "用户的下一句：") return text.includes("用户：演示") ? "在后台搭一个小站" : "演示";
  if (text.includes("现有任务节点")) return firstGivenUp(text);
  // Of several messages the first says what a conversation is about.
  const subject = /^1\. (?:\/goal )?(.+)$/m.exec(text)?.[1] ?? lastLine;
  // "1. /goal 写一份初稿" gives "写一份初稿". A subject of four characters or fewer, such as "演示", becomes
  // "你好"; a longer one is cut at twelve.
  return subject.length > 4 ? subject.slice(0, 12) : "你好";
}

/** A look back at a session asks which of its tasks were given up. */
function firstGivenUp(text: string): string {
  // Reads the first line of the form "- id：direction", with a full-width colon. Without one all
  // parts are undefined, and the answer is an empty list.
  const [, mappedTaskId, direction] = /^- ([^：\n]+)：(.+)$/m.exec(text) ?? [];
  const abandonment = { direction, reason: "改走了更简单的路", mappedTaskId, confidence: 0.9, evidenceTurns: [1] };
  return JSON.stringify({ abandonments: mappedTaskId ? [abandonment] : [] });
}
