/** What people read first when a model could not answer, whoever had asked it. */
export const FAILURE_TITLES = {
  invalid_api_key: "认证失败",
  billing_error: "账单错误",
  rate_limited: "请求频率限制",
  service_unavailable: "服务暂时不可用",
  network_error: "网络异常",
} as const;

export const CHECK_KEY = "如果没有选错，多半是 API Key 有误或已过期，请在渠道设置中重新填写";
