export {
  createHttpClient,
  type HttpAnswer,
  type HttpClient,
  type HttpClientOptions,
  type HttpRequest,
} from "./http-client";
export { HttpFailure } from "./http-failure";
export { askService } from "./ask-service";
export { parseHttpUrl } from "./public-address";
