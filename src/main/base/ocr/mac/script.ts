/**
 * For `osascript -l JavaScript`: reads the picture named by the last argument with the Vision framework. Prints the
 * base64 of a JSON text, which no encoding of the terminal can garble.
 */
export const MAC_OCR_SCRIPT = `
ObjC.import('Foundation')
ObjC.import('AppKit')
ObjC.import('Vision')

function languagesOf(request) {
  const wanted = ['ru-RU', 'en-US']
  let supported
  try {
    supported = ObjC.deepUnwrap(request.supportedRecognitionLanguagesAndReturnError($()))
  } catch (error) {
    return wanted
  }
  if (!supported || supported.length === 0) return wanted
  const known = wanted.filter((language) => supported.includes(language))
  return known.length > 0 ? known : supported.slice(0, 1)
}

function linesOf(observations) {
  const lines = []
  for (let i = 0; i < observations.count; i++) {
    const observation = observations.objectAtIndex(i)
    const candidates = observation.topCandidates(1)
    if (candidates.count === 0) continue
    const text = ObjC.unwrap(candidates.objectAtIndex(0).string)
    if (!text) continue
    const { origin, size } = observation.boundingBox
    lines.push({ text, x: origin.x, y: origin.y, w: size.width, h: size.height })
  }
  return lines
}

function recognise() {
  const given = $.NSProcessInfo.processInfo.arguments
  const path = given.objectAtIndex(given.count - 1)
  if (!$.NSFileManager.defaultManager.fileExistsAtPath(path)) return { ok: false, error: 'no-file' }
  const image = $.NSImage.alloc.initWithContentsOfFile(path)
  if (image.isNil() || image.representations.count === 0) return { ok: false, error: 'no-image' }
  const pixels = image.representations.objectAtIndex(0)
  const [w, h] = [Number(pixels.pixelsWide), Number(pixels.pixelsHigh)]
  if (!w || !h) return { ok: false, error: 'no-image' }

  const request = $.VNRecognizeTextRequest.alloc.init
  request.recognitionLevel = Number($.VNRequestTextRecognitionLevelAccurate) || 0
  request.usesLanguageCorrection = true
  const languages = languagesOf(request)
  request.recognitionLanguages = $(languages)
  const source = $.NSURL.fileURLWithPath(path)
  const handler = $.VNImageRequestHandler.alloc.initWithURLOptions(source, $.NSDictionary.dictionary)
  const fault = $()
  if (!handler.performRequestsError($([request]), fault)) {
    const reason = fault.isNil() ? '' : ObjC.unwrap(fault.localizedDescription)
    return { ok: false, error: reason ? 'vision-failed: ' + reason : 'vision-failed' }
  }
  return { ok: true, lang: languages.join(','), w, h, lines: linesOf(request.results) }
}

let answer
try {
  answer = recognise()
} catch (error) {
  answer = { ok: false, error: 'script-error: ' + String(error) }
}
const json = $(JSON.stringify(answer)).dataUsingEncoding($.NSUTF8StringEncoding)
ObjC.unwrap(json.base64EncodedStringWithOptions(0))
`
