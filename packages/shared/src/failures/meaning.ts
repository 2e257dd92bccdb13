/**
 * What a service's refusal means, whatever it is called there. Its sentence tells most: each kind of failure has a subject,
 * such as money or a key, and something that is wrong with it. Codes come next, which gateways like to reuse, then what it
 * speaks of at all, and the status last.
 */
import { accountFailureIn } from "../account";
import { inSimplified } from "../simplified-letters";
import { anyOf } from "./any-of";
import { isThinkingSignatureError } from "./refused-thoughts";
import type { FailureKind } from "./service-failure";
import { isPromptTooLong } from "./too-long";

/** Then follow names that the person or a tool's author has chosen, which may speak of anything. */
const OF_THE_FORM = /\b(?:json |invalid )schema\b|\binvalid parameters? for (?:tool|function)/i;

interface Said {
  /** 0 where none is known. */
  status: number;
  words: string;
  /** Names for the failure, as programs read them. */
  codes?: readonly string[];
  /** How long the service wants to be left alone. */
  restMs?: number;
}

const MONEY_LACKING = anyOf(
  /\b(?:out of|used all|exceeded) (?:your |the |available |of )*(?:credits?|budget|funds|prepaid)\b/,
  /n(?:'t|ot) have (?:any|enough) (?:credits?|funds|balance)/,
  /insufficient[ _]\w*[ _]?(?:quota|balance|credit|fund)|quota (?:is )?(?:not enough|expired)|not enough quota/,
  /\b(?:overdue|arrears|arrearage|recharge|top[- ]?up)\b|(?:\b(?:not|no|without an?)|n't) (?:\w+ ){0,3}subscription\b/,
  /exhausted (?:its|your|the) free|(?:balance|credits?)(?: is|\W){1,3}[-$¥]*0(?:\.0+)?(?!\.?\d)|payment (?:method|instrument)|past due|\bunpaid\b/,
  /\badd (?:more )?(?:funds|credits?)\b|\b(?:purchase|buy) (?:an? |more )(?:\w+ )?(?:plan|subscription|credits?|package)\b/,
  /\bdepleted\b|good standing|spend(?:ing)? (?:limit|cap)|extra usage/,
  /\b(?:insufficient|not enough|low|no|negative|unpaid|overdue|outstanding)\b[^.。]{0,30}\b(?:balance|credits?|funds?|payment|money)\b(?! (?:were|was) (?:charged|used))/,
  /\b(?:balance|credits?|funds?|payment|fee)s?\b[^.。]{0,40}\b(?:insufficient|not enough|too low|exhausted|depleted|consumed|used up|been used|run out|required|overdue|unpaid|owed|negative|failed)\b/,
  /\bbilling\b[^.。]{0,20}\blimit\b|\bbudget\b[^.。]{0,20}\b(?:exceeded|exhausted|reached)/,
  /\b(?:exceeded|exhausted|reached|over)\b[^.。]{0,20}\bbudget/,
  /\b(?:subscription|membership|plan|trial)\b[^.。]{0,30}\b(?:expired|ended|inactive|not active|unpaid|cancell?ed|lapsed)\b/,
  /\bfree (?:tier|quota|trial)[^.。]{0,40}\b(?:exhausted|used up|expired|ended)/,
  /\badd (?:a |your )?(?:credit |bank |payment )*card\b|\b(?:wallet|prepaid)\b[^.。]{0,30}\b(?:empty|out|depleted)\b/,
  /没钱|充[点些钱]|储值|付款|还款|支付方式|扣[费款]失败|消费(?:上限|限额)|金额[^，。]{0,8}(?:低|不足|不够)/,
  /(?:钱包|体验金|赠金|代金券|点券)[^。]{0,8}(?:用[尽完光]|为空|不足|过期|没)|试用[^，。]{0,8}(?:结束|到期|过期)/,
  /\b(?:not active|suspended)\b[^.。]{0,40}billing|欠费|欠款|未结清|续费|充值|资源包|计费资源|购买(?:套餐|额度|积分)/,
  /(?:余额|额度|资金|配额|积分|点数?|(?<!思考)预算)[^，。,；;]{0,8}(?:不足|不够|用[尽完光]|耗尽|失败|为 ?0|已空|透支|超[限支])/,
  /(?:套餐|会员|订阅)[^，。,；;]{0,6}(?:到期|过期|失效)/,
);
/** A quota may be one of money or one of pace. */
const QUOTA_OF_MONEY = /\bquota\b[^]{0,60}\b(?:billing|check your (?:plan|account balance))\b/i;

const WINDOW = anyOf(
  /\b(?:\d+|five|one)[- ]?(?:hours?|days?)\b|\b(?:hourly|daily|weekly|monthly|month|day|week|hour|today)\b/,
  /\b[rt]pd\b|usage limits?\b|\b(?:cycle|midnight|tomorrow|tonight)\b/,
  /\b\d+ ?h\b|小时|每[日天周月]|[今当本][日天周月]|周期|月度|次[日月]/,
);
const MOMENT = /minute|second|分钟|秒/i;
const USED_UP = anyOf(
  /limited to \d|\bused \d+% of\b|\bused (?:up )?all\b/,
  /\b(?:limits?|quota|usage|allowance|allocation)\b[^.。]{0,60}\b(?:reached|exceeded|exhausted|used up|hit)\b/,
  /\b(?:reached|exceeded|exhausted|hit|used up)\b[^.。]{0,60}\b(?:limits?|quota|usage|allowance|allocation)\b/,
  /\bout of\b[^.。]{0,30}\b(?:quota|allowance)\b|too many [^.。]{0,60}\bper (?:day|week|month)\b/,
  /\b(?:used up|consumed|spent)\b|\b(?:no|0|zero) \w+(?: \w+)? (?:left|remain(?:s|ing)?)\b/,
  /\bexhausted\b|用[尽完光]|消耗|已用 ?100%|超[过出]|没有剩余|剩余 ?0/,
  /(?:上限|限额|额度|配额|次数|流控|访问量)[^。]{0,12}(?:达到|已达|用[尽完光]|耗尽|超[过出限])/,
  /(?:达到|已达|用[尽完光]|耗尽|超[过出限])[^。]{0,16}(?:上限|限额|额度|配额|次数|访问量)/,
);
const COMES_BACK = anyOf(
  /next (?:period|cycle|billing cycle)/,
  /\b(?:resets?|refresh(?:e[sd])?|replenish(?:e[sd])?|regain access|renews?|restarts?)\b[^.。]{0,30}(?:\b(?:at|on|next|after|in)\b|\d)/,
  /\bagain (?:after|at|on) \d/,
  /重置|恢复|刷新|更新|明[天日早晚]|下个?[周月]|请于[^，。]{1,24}后/,
);

/** It comes back by itself, where nobody asks for money. */
const ALLOWANCE = /[每本今当][日天周月][^，。]{0,8}(?:配额|额度|限额)(?![^]*(?:充值|续费|购买|付费))/;

const TOO_FAST = anyOf(
  /rate.?limit|too many (?:requests|tokens|concurrent|attempts|calls)|minute.quota|flow.?(?:limit|control)/,
  /request rate|rate increased|slow.?down|throttl|concurren/,
  /\b[rtq]p[ms]\b|\btpd\b|per (?:min(?:ute)?|second|hour|day)\b|requests? (?:list|limit)/,
  /resource.{0,10}exhausted|quota.{0,12}exceeded|exceeded.{0,20}quota|\bover ?flow error\b/,
  /^(?:\w+ )?limit exceeded\.?$|\b(?:simultaneous|parallel) (?:requests?|calls?|streams?|connections?)\b/,
  /\balready (?:running|in progress|processing|generating)\b/,
  /达到(?:速率|频率|请求|调用)?限制|重复提交|生成中|同时[^，。]{0,8}(?:进行|处理|发起|请求|对话|任务)|前一个[^，。]{0,8}(?:完成|结束)/,
  /并行|频[率繁次]|[太过]快|限[流频速]|并发|速率|请求(?:数|次数)?[^。]{0,6}(?:限制|限额|上限|超限)|每(?:分钟|秒)|分钟内/,
);

const BUSY = anyOf(
  /over.?load|at capacity|no capacity|capacity (?:\w+ )?exceeded|(?:high|heavy) (?:demand|load|traffic)|\b(?:too |server |is |are )busy\b|saturated/,
  /no (?:healthy|available) (?:upstream|instance|server)|no instances available/,
  /temporar\w+ (?:un|rate|over|not)|currently unavailable|service (?:is )?(?:temporarily )?unavailable/,
  /insufficient.system.resource\b|\bnot ready\b|\bno \w+ ready\b|\bmaintenance\b|queue (?:is )?full|out of memory/,
  /\b(?:is|are|being|currently) (?:\w+ )?(?:loading|loaded|starting|initiali[sz]ing|waking)\b/,
  /忙[，。,;；碌]|忙$|火[爆热]|人数[^，。]{0,4}多|高峰|流量|全部占用|连接数|算力|未就绪|正在(?:启动|加载|升级|维护)|维护/,
  /过载|(?:升级|维护|扩容)中|饱和|繁忙|网络(?:波动|抖动|拥塞)|服务忙|负载[^，。]{0,6}(?:[过较][高大]|已满|上限)|访问量[过较]大|请求量较大|(?:容量|资源)(?:不足|紧张)|拥[挤堵]|排队/,
);
/** Whoever says so does not mean the request. */
const LATER = anyOf(
  /\blater\b(?! than)|\bshortly\b|\bin a (?:few |little )?(?:moments?|minutes?|while|seconds?)\b|another time/,
  /稍[后候等]|等待|晚[点些]|过(?:一会|会儿|段时间|几分钟)|换个?时间|暂时(?!不支持)/,
);
/** Of these words alone only whoever has failed by itself means that it may pass. */
const MAY_PASS = anyOf(
  /(?:try|retry)(?: \w+){0,3} (?:again|later|shortly)|please retry|try again|\binternal\b|\bbroken?\b/,
  /server.?error|unexpected (?:\w+ )?error|unknown error|unable to process|time.?out|timed out|upstream/,
  /network.?error|unavailable|(?:finish_reason|stopped with): (?:error|malformed)|^error$/,
  /\bEOF\b|connection (?:was )?(?:reset|refused|closed|aborted)|\bbad gateway\b|(?:process|runner) \w+ (?:stopped|terminated)/,
  /稍后(?:再试|重试)?|[后请]重试|内部[^，。]{0,4}(?:错误|异常)|系统(?:异常|错误)|网[络路]错误|服务异常|超时|逾时|(?:推理|引擎|流程|接口)(?:失败|异常|出错)/,
);

const CONTENT_REFUSED = anyOf(
  /content.{0,3}(?:filter|polic|management|moderat|safety)|prohibited[_ ]content|data.?inspection/,
  /(?:inappropriate|sensitive|unsafe|harmful|prohibited|risk) (?:\w+ )?(?:content|information|words?|terms)/,
  /sensitive (?:content )?detected|new_sensitive|\brisky\b|risk detect/,
  /content (?:exists risk|violates|may violate)|considered high risk|\bsafety\b/,
  /\b(?:hate|violence|sexual|self-harm|harassment)\b|(?:usage|acceptable use) (?:polic|guideline)/,
  /request (?:was|has been) flagged|content (?:firewall|shield|guard)/,
  /不符合[^，。]{0,10}(?:规范|规定|政策|准则|要求的内容)|不适合(?:讨论|回答|生成)|安全拦截|涉敏|无法(?:回答|讨论)(?:该|这|此)/,
  /\b(?:input|prompt|message|output\w*|data|content)s? (?:was|were|has been|is) (?:flagged|blocked)|censor/,
  /infring|\bmoderation\b|refused to complete the request/,
  /(?:finish_reason|stopped with|stop_reason): (?:content_filter|sensitive|refusal|(?:image_)?safety|blocklist|spii|guardrail|recitation)/,
  /guardrail|jailbreak|trust (?:&|and) safety/,
  /安全(?:策略|规则|审核)|(?:violat|breach)\w* [^.。]{0,40}(?:laws?|polic|guideline|terms|rules)|内容(?:安全|合规|过滤)/,
  /不合规|不当言论|(?<!账[户号][^，。]{0,10})违反[^，。]{0,12}(?:政策|规[定则范]|条款|准则)|法律法规|安全词|community (?:standard|guideline)|审核(?:未|没有|不)通过|(?<!(?:账[户号]|认证|申请|资质|应用)[^，。]{0,4})(?:未|没有|不能?)通过[^，。]{0,6}(?:审核|审查|安全|检测)|(?:内容|输入|输出|提示词)[^。]{0,8}(?:审核|不安全)|(?<!大小写)敏感/,
  /违[规禁法]|涉[黄政暴恐]|风险(?:内容|信息)|风控(?!限)|不(?:适宜|当|良|合适|安全)的?内容/,
);

/** What people there have to take back by hand. */
const TO_BE_LIFTED = /公平使用|申请解[除封锁]|\bfair[- ]use\b/i;

const OF_AN_ACCOUNT = anyOf(
  /\binsufficient permissions?|\bmissing (?:scopes?|acls?|permissions?)\b|\bmember of\b/,
  /\bkey (?:(?:does|is) )?not allow|\bkey can(?:not access| only)|(?:key|密钥) ?(?:仅[可限]|只能|未授权|无权)/,
  /\b(?:account|organi[sz]ation|user|project)\b[^.。]{0,40}\b(?:disabled|banned|suspended|terminated|deactivated)/,
  /账[户号][^。]{0,12}(?:封禁|禁用|停用)/,
);

const MODEL = /\bmodels?\b|\bdeployments?\b|\bendpoints?\b|模型|渠道/i;
const MODEL_MISSING = anyOf(
  /(?<!may )not exist|doesn.?t exist|not found|no (?:available |such |allowed )?(?:channel|endpoint|model|provider)s?\b/,
  /unknown model|invalid (?:value for )?\W?model|is not a valid model|model \w*(?: \w+)? ?is invalid|decommissioned|deprecated(?! for)/,
  /discontinued|retired|not (?:been )?(?:loaded|served|available)|unloaded|no models loaded/,
  /not supported by (?:any|the provider|this (?:provider|endpoint|account|group|channel))/,
  /\bmodel\W+\S{1,60}(?: is)? not supported|\bmodel (?:name |id )?must be|unsupported model/,
  /not support (?:the |this )?model|not supported for (?:this|on)|on-demand throughput|ratio or price|match any/,
  /\bmodel (?:is )?not supported|not a chat model|is offline|shut down|sunset|supported (?:api )?model names/,
  /不存在|未上[线架]|停用|未知的?模型|无可用渠道|没有可用|未找到|没有?找到|找不到|下[线架]|废弃|未配置|未部署|已停止服务|名称(?:有误|错误)/,
  /不(?:支持|包含|包括|提供)(?:该|此|的|这个)?模型|无效的?模型|模型无效|(?:名称|代码|编码|标识)[^，。]{0,2}(?:有误|错误|不对|不正确)/,
);
const KEY = anyOf(
  /api[ _-]?key|secret[ _-]?key|x-api-key|access.?token|security token/,
  /\btoken (?:(?:is|was|has) )?(?:been )?(?:invalid|expired|revoked|unusable|not found)|invalid (?:\w+ ){0,2}token|subscription key/,
  /credentials?\b|unregistered|authenticat\w+|authorization\b|unauthenticated|unauthorized|signature|\blogin\b/,
  /iam certification|api ?key|\bsecret\b|\bapp_?(?:id|key)\b|\byour key\b|\b(?:key|token) ?(?:无效|错误|不正确|已?过期|校验)/,
  /令牌|权杖|[密金]钥|签名|鉴权|身份验证|(?<!实名|企业|个人)认证/,
);
const KEY_WRONG = anyOf(
  /incorrect|invalid|unusable|expired|missing|wrong|not valid|leaked|revoked|fail/,
  /not (?:found|match|provided|authenticated|recogni[sz]ed)|does not match/,
  /no (?:auth|api|cookie|credential|longer)|required|malformed|unauthorized|unauthenticated|unregistered/,
  /authentication error|please carry|n't provide|must (?:provide|pass|include)|deleted|disabled/,
  /无效|非法|不合法|停用|不匹配|不符|过期|错误|不正确|未提供|未收到|缺[少失]|不存在|不可用|失败|无法/,
);
const NOT_ALLOWED = anyOf(
  /unsupported (?:countr|region|territor|location)|permission/,
  /not (?:authorized|entitled|open|activated|enabled)|has not (?:been used|activated|enabled)/,
  /access (?:is |was )?denied|no access|don.?t have access|not have access|must be verified/,
  /(?:enable|requires?) billing|only (?:available|authorized|allowed) (?:for|to)/,
  /has been (?:disabled|paused|suspended|banned|blocked|restricted)|\b(?:allow|white)-?list/,
  /(?:country|region|territory|location)[^.。]{0,40}not (?:supported|available|allowed)|(?:实名|企业|个人)认证/,
  /白名单|无权|权限|未开[通放]|暂未开放|\b(?:account|user)\b[^.。]{0,20}\b(?:locked|frozen)\b|封禁|禁用|绑定/,
  /账[户号][^。]{0,8}(?:锁定|冻结)|不在[^。]{0,12}列表|地区/,
);

/** Nobody who refuses a request speaks of these for another reason. Looked for where nothing more exact is said. */
const SUBJECTS: readonly (readonly [FailureKind, RegExp])[] = [
  [
    "refused-content",
    anyOf(
      /黑词|屏蔽词|违禁|涉[敏黄政嫌]|合规|\b(?:sensitive|unsafe|toxic|nsfw|harmful|illegal|offensive)\b/,
      /(?:内容|输入|输出|提示词|话题|问题)[^。]{0,10}(?:风险|拦截|屏蔽|阻止|拒绝|不当|不宜|不妥)/,
      /\b(?:content|prompt|text|topic)\b[^.]{0,20}\b(?:blocked|rejected|denied|refused|risk)/,
    ),
  ],
  [
    "no-money",
    anyOf(
      /余额|付费|购买|收费|套餐|账单|点数|扣[完费]|升级(?:会员|账[户号])|[$¥￥] ?\d|\d ?元/,
      /\b(?:balance|charge|credits?|paid|payment|billing|usd|invoice|subscription)\b|(?<!model )\bcard\b/,
      /\bupgrade (?:your |to )?(?:an? )?(?:\w+ )?(?:plan|account|tier|continue|plus|pro|premium)\b/,
    ),
  ],
];
const KEY_NAMED = /\btoken ?(?:校验|验证|不|未|无|错)|\b(?:api|app)[-_ ]?(?:key|id)\b|\bjwt\b|密钥|令牌|凭证/i;

const hasAskedTooMuchAtOnce = (words: string) => /request too large/i.test(words) && /reduce|shorten/i.test(words);

/**
 * Whoever names a time when it goes on does not ask for money, even where a sentence about plans and billing follows. So
 * short a one speaks of the pace.
 */
const SHORT_REST_MS = 15 * 60_000;

const isRefused = (status: number) => status >= 400 && status < 500 && ![408, 409, 424, 425, 429].includes(status);

function kindIn({ status, words, restMs = 0 }: Said): FailureKind | undefined {
  const isOf = (pattern: RegExp) => pattern.test(words);
  const isShort = restMs > 0 && restMs <= SHORT_REST_MS;
  if (isThinkingSignatureError(words)) return "foreign-thoughts";
  if (status < 500 && isOf(OF_THE_FORM)) return "bad-request";
  if (isOf(TO_BE_LIFTED)) return "not-allowed";
  if (isOf(CONTENT_REFUSED) && !isOf(OF_AN_ACCOUNT)) return "refused-content";
  if (hasAskedTooMuchAtOnce(words)) return "too-long";
  if ((isOf(COMES_BACK) || isOf(ALLOWANCE)) && isOf(USED_UP)) return isShort ? "too-fast" : "used-up";
  if (isOf(MONEY_LACKING)) return "no-money";
  if (isOf(QUOTA_OF_MONEY) && restMs === 0) return "no-money";
  if (isPromptTooLong(words)) return "too-long";
  if (isOf(WINDOW) && (isOf(USED_UP) || (status === 429 && !isOf(MOMENT))) && !isShort) return "used-up";
  if (isOf(TOO_FAST)) return restMs > SHORT_REST_MS ? "used-up" : "too-fast";
  if (isOf(BUSY)) return "busy";
  if (isOf(MODEL) && isOf(MODEL_MISSING) && !isShort) return "not-found";
  if (isOf(OF_AN_ACCOUNT)) return "not-allowed";
  if (isOf(KEY) && isOf(KEY_WRONG)) return "wrong-key";
  if (isOf(NOT_ALLOWED)) return "not-allowed";
  return status !== 429 && !isRefused(status) && isOf(MAY_PASS) ? passingKind(status) : undefined;
}

/** Before a service that is not there nobody has begun with a request. */
const passingKind = (status: number): FailureKind =>
  [502, 503, 521, 522, 523, 530].includes(status) ? "unavailable" : "failing";

const STATUSES: Readonly<Record<number, FailureKind>> = {
  401: "wrong-key",
  402: "no-money",
  403: "not-allowed",
  404: "not-found",
  405: "not-found",
  407: "not-allowed",
  408: "failing",
  409: "failing",
  410: "not-found",
  413: "too-long",
  424: "failing",
  425: "unavailable",
  429: "too-fast",
  451: "not-allowed",
  499: "failing",
  504: "given-up",
  511: "not-allowed",
  524: "given-up",
  529: "busy",
};

/** "RateLimitExceeded" and "RATE_LIMIT_EXCEEDED" say the same as "Rate Limit Exceeded", also in the midst of a sentence. */
const apart = (name: string): string =>
  name
    .replace(/([a-z])([A-Z])/g, "$1 $2")
    .replace(/\b[A-Z]+(?:_[A-Z]+)+\b|^(?!max_)[a-z]+(?:_[a-z]+)+(?=:|$)/g, (code) => code.replaceAll("_", " "));
const inWords = (code: string): string => apart(code).replace(/[._-]+/g, " ");

/** Where neither words nor codes name a kind that is known. */
function kindByRest({ status, words, codes = [], restMs = 0 }: Said): FailureKind | undefined {
  if (status >= 500) return undefined;
  if (restMs > 0) return restMs > SHORT_REST_MS ? "used-up" : "too-fast";
  // A tool may have any name, such as "payment".
  const said = [words.replace(/'[^']*'|"[^"]*"|`[^`]*`/g, ""), ...codes.map(inWords)].join("; ");
  const [kind] = SUBJECTS.find(([, subject]) => subject.test(said)) ?? [];
  // Who keeps somebody out for good is polite, too.
  if (!kind && status !== 403 && isRefused(status) && LATER.test(said)) return "busy";
  return kind ?? STATUSES[status] ?? (KEY_NAMED.test(words) ? "wrong-key" : undefined);
}

/** Undefined where nothing tells. */
export function kindOfFailure(given: Said): FailureKind | undefined {
  const account = accountFailureIn(given.words);
  if (account) return account;
  const said = { ...given, words: inSimplified(given.words) };
  const { status, words, codes = [], restMs } = said;
  if ([407, 504, 524, 529].includes(status)) return STATUSES[status];
  if (status === 402 && !CONTENT_REFUSED.test(words)) return "no-money";
  return (
    kindIn({ status, words: apart(words), restMs }) ??
    kindIn({ status, words: codes.map(inWords).join("; "), restMs }) ??
    kindByRest(said) ??
    STATUSES[status] ??
    (status >= 500 ? passingKind(status) : status >= 400 ? "bad-request" : undefined)
  );
}
