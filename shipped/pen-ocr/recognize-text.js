// Reads the handwriting in a picture with what macOS brings along. Runs in osascript, which prints what `run` answers.
/* global ObjC, $, Ref */
ObjC.import("Vision");

// eslint-disable-next-line @typescript-eslint/no-unused-vars
function run([path]) {
  const request = $.VNRecognizeTextRequest.alloc.init;
  request.recognitionLanguages = $(["zh-Hans", "en-US"]);
  const picture = $.VNImageRequestHandler.alloc.initWithURLOptions($.NSURL.fileURLWithPath(path), $({}));
  const error = Ref();
  if (!picture.performRequestsError($([request]), error)) throw new Error(error[0].localizedDescription.js);
  const lines = [];
  for (let place = 0; place < request.results.count; place++) {
    lines.push(request.results.objectAtIndex(place).topCandidates(1).objectAtIndex(0).string.js);
  }
  return lines.join("\n");
}
