/** What Whisper writes in place of speech: "[BLANK_AUDIO]", "(музыка)", "*смех*", "♪". */
const NO_SPEECH = /^\s*(?:\[[^\]]*\]|\([^)]*\)|\*[^*]*\*|♪.*)\s*$/

/**
 * What it hears in a cough, a click or a breath: the ends of the films and videos that it has learnt from. Only what
 * hardly anybody dictates by itself.
 */
const INVENTED = [
  'продолжение следует',
  'спасибо за просмотр',
  'спасибо за субтитры',
  'субтитры (?:сделал|делал|создавал|добавил) dimatorzok',
  'редактор субтитров а ?с[её]мкин корректор а ?егорова',
  'thank you',
  'thank you for watching',
  'thanks for watching',
  'subtitles by the amara org community',
]
const ONLY_INVENTED = new RegExp(`^(?:(?:${INVENTED.join('|')})(?: |$))+$`)

const wordsOf = (line: string): string => (line.toLowerCase().match(/[\p{L}\p{N}]+/gu) ?? []).join(' ')

/** The lines of Whisper's text that somebody has said. */
export const speechIn = (output: string): string =>
  output
    .split('\n')
    .filter((line) => !NO_SPEECH.test(line) && !ONLY_INVENTED.test(wordsOf(line)))
    .join(' ')
