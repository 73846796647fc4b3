import { autocompletion, closeBrackets, closeBracketsKeymap, completionKeymap } from '@codemirror/autocomplete'
import { defaultKeymap, history, historyKeymap } from '@codemirror/commands'
import { bracketMatching, foldGutter, foldKeymap, indentOnInput } from '@codemirror/language'
import { highlightSelectionMatches, searchKeymap } from '@codemirror/search'
import { EditorState } from '@codemirror/state'
import {
  crosshairCursor,
  drawSelection,
  dropCursor,
  highlightActiveLine,
  highlightActiveLineGutter,
  highlightSpecialChars,
  keymap,
  lineNumbers,
  rectangularSelection,
} from '@codemirror/view'

/** The widget's own texts. */
const PHRASES = {
  Find: 'Найти',
  Replace: 'Заменить на',
  next: 'Далее',
  previous: 'Назад',
  all: 'Все',
  'match case': 'регистр',
  regexp: 'выражение',
  'by word': 'слово целиком',
  replace: 'Заменить',
  'replace all': 'Заменить все',
  close: 'Закрыть',
  'Go to line': 'К строке',
  go: 'Перейти',
  'current match': 'текущее совпадение',
  'on line': 'в строке',
  'replaced $ matches': 'заменено совпадений: $',
  'replaced match on line $': 'заменено совпадение в строке $',
  'Fold line': 'Свернуть',
  'Unfold line': 'Развернуть',
  'Folded lines': 'Свёрнуты строки',
  'Unfolded lines': 'Развёрнуты строки',
  to: 'по',
  'folded code': 'свёрнутый код',
  unfold: 'Развернуть',
  'Control character': 'Управляющий символ',
  'Selection deleted': 'Выделенное удалено',
  Completions: 'Подсказки',
  Accept: 'Оставить моё',
  Reject: 'Взять с диска',
  '$ more lines': 'ещё строк: $',
}

/** What users expect of a code editor. */
export const standardSet = [
  lineNumbers(),
  highlightActiveLineGutter(),
  highlightActiveLine(),
  highlightSpecialChars(),
  highlightSelectionMatches(),
  history(),
  foldGutter(),
  drawSelection(),
  dropCursor(),
  rectangularSelection(),
  crosshairCursor(),
  indentOnInput(),
  bracketMatching(),
  closeBrackets(),
  autocompletion(),
  EditorState.allowMultipleSelections.of(true),
  EditorState.phrases.of(PHRASES),
  keymap.of([closeBracketsKeymap, defaultKeymap, searchKeymap, historyKeymap, foldKeymap, completionKeymap].flat()),
]
