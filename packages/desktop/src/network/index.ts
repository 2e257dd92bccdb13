export { followRedirects } from "./follow-redirects";
export { decodeText, formAnswer } from "./http-answer";
export {
  createHttpClient,
  type HttpAnswer,
  type HttpClient,
  type HttpClientOptions,
  type HttpRequest,
} from "./http-client";
export { SocketRefused, type LiveSocket, type SocketRequest } from "./live-socket";
export { explainFailure, HttpFailure } from "./http-failure";
export { askService, type ServiceAnswer } from "./ask-service";
export { isNameOfThisMachine, isOnThisMachine } from "./this-machine";
export { parseHttpUrl } from "./public-address";
export { createStrangers } from "./strangers";
export { hashOfSecret, hasHash, isSameSecret } from "./same-secret";
export { readWhole } from "./read-whole";
export { fetchPicture, fetchPictureFile } from "./remote-picture";
