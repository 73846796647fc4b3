import { AIMED_CLICKS_ONLY, Button, tellWhy, useClock } from '#pages/kit/ui'
import { HARNESS_CAPS, harnessOf } from '#shared/programs/harness'
import type { ProgramEnd, Refused } from '#shared/programs/terminals'
import type { Pane } from '#shared/window/state'
import type { PaneView } from './core.ts'
import { undelivered } from './undelivered.ts'

function startingLabel(pane: Pane): string {
  if (pane.agent === 'shell') return 'терминал'
  const harness = harnessOf(pane)
  return harness && harness !== 'generic' ? HARNESS_CAPS[harness].short : 'команду'
}

function ElapsedSeconds({ since }: { since: number }) {
  const now = useClock(500)
  const seconds = Math.floor((now - since) / 1000)
  return seconds >= 1 && <span className="terminal-badge-dim">{seconds} с</span>
}

export function StartOverlay({ pane, since, bigChatMb }: { pane: Pane; since: number; bigChatMb: number }) {
  return (
    <div className="terminal-badge terminal-starting" role="status">
      <i className="terminal-starting-dot" />
      <span>Запускаю {startingLabel(pane)}…</span>
      {bigChatMb > 0 && (
        <span
          className="terminal-badge-dim"
          title="Для таких бесед помогает /compact: сжатая история поднимается быстрее"
        >
          большая беседа, {bigChatMb} МБ
        </span>
      )}
      <ElapsedSeconds since={since} />
    </div>
  )
}

/** The question itself may be covered by another window. */
export const QuestionBadge = () => (
  <div className="terminal-badge terminal-starting" role="status">
    <span>Ждёт вашего ответа</span>
  </div>
)

const COMING = {
  waking: 'Просыпается',
  restarting: 'Перезапускаю',
  starting: 'Запускаю',
  asking: 'Ждёт вашего ответа',
}

export function SleepBadge({ state, preview, isDraft }: NonNullable<PaneView['sleep']>) {
  const [title, hint] =
    state !== 'asleep'
      ? [COMING[state], preview && `· ${isDraft ? 'оставлю в строке ввода' : 'отправлю'}: ${preview}`]
      : preview
        ? ['Спит', `· Enter — разбужу и отправлю: ${preview}`]
        : ['Спит · напишите и нажмите Enter — проснётся', '']
  return (
    <div className="terminal-badge terminal-sleep" role="status">
      <span>{title}</span>
      {hint && <span>{hint}</span>}
    </div>
  )
}

/** The lines stand nowhere else any more. */
export function RefusedBar({ lines, onClose }: { lines: readonly Refused[]; onClose(): void }) {
  const text = undelivered(lines)
  return (
    <div className="terminal-exit" role="alert" {...AIMED_CLICKS_ONLY}>
      <span className="terminal-exit-text" title={text}>
        Не отправлено: {text}
      </span>
      <Button
        size="small"
        onClick={(event) => {
          event.stopPropagation()
          yelto.clipboardWrite(lines.map((line) => line.text).join('\n')).catch(tellWhy('Скопировать не удалось'))
        }}
      >
        Копировать
      </Button>
      <Button
        size="small"
        onClick={(event) => {
          event.stopPropagation()
          onClose()
        }}
      >
        Закрыть
      </Button>
    </div>
  )
}

export function ExitBar({ end, heldPreview, onRestart }: { end: ProgramEnd; heldPreview: string; onRestart(): void }) {
  const hint = heldPreview
    ? ` · Enter — перезапущу и отправлю: ${heldPreview}`
    : ' · напишите и нажмите Enter — перезапущу'
  return (
    <div className="terminal-exit">
      <span className="terminal-exit-text">
        Процесс завершён{end.signal ? ` сигналом ${end.signal}` : end.exitCode !== 0 && ` (код ${end.exitCode})`}
        {hint}
      </span>
      <Button
        size="small"
        onClick={(event) => {
          event.stopPropagation()
          onRestart()
        }}
      >
        ↻ Перезапустить
      </Button>
    </div>
  )
}
