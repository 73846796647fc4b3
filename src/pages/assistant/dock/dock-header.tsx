import { isPopoutWindow } from '#pages/kit/system'
import { Button, IconButton, Spinner, tip, useClock } from '#pages/kit/ui'
import { openSettings } from '#pages/model/modes'
import { useSettingsStore } from '#pages/model/settings'
import { useShownWorkspace } from '#pages/model/workspaces'
import { plural } from '#shared/base'
import { HARNESS_CAPS } from '#shared/programs/harness'
import { navigateToTarget } from './navigate.ts'
import { useYeltChat, type YeltRun, yeltBusy } from './store.ts'
import { fmtElapsed } from './texts.ts'

function Elapsed({ run: { steps, startedAt } }: { run: YeltRun }) {
  const now = useClock(1000)
  // Read out, it would speak every second.
  return (
    <time aria-hidden>
      {steps > 0 && `${steps} · `}
      {fmtElapsed(now - startedAt)}
    </time>
  )
}

function Status({ run }: { run?: YeltRun }) {
  const state = useYeltChat()
  const engine = useSettingsStore(({ settings }) => settings.yeltEngine)
  const { view, chats, thinking } = state
  const line = (text: string, look?: 'waiting' | 'error' | 'done') => (
    <small className="yelt-status" data-look={look}>
      <span {...tip(text)}>{text}</span>
    </small>
  )
  if (view === 'list') return line(`${chats.length} ${plural(chats.length, 'чат', 'чата', 'чатов')}`)
  if (yeltBusy(state)) {
    return (
      <small className="yelt-status" data-look="busy">
        <Spinner />
        <span>{thinking ? 'разбираю команду…' : state.run?.lastText || 'работаю…'}</span>
        {!thinking && state.run && <Elapsed run={state.run} />}
      </small>
    )
  }
  if (run?.awaitingConfirm) return line('ждёт подтверждения — Enter или «Выполнить»', 'waiting')
  if (run?.error) return line(`✕ ${run.error}`, 'error')
  if (run?.done) return line(`✓ готово за ${fmtElapsed(run.finishedAt! - run.startedAt)}`, 'done')
  return line(`управляет приложением · ${HARNESS_CAPS[engine].label}`)
}

interface DockHeaderProps {
  main: boolean
  /** The run, where it belongs to the shown chat. */
  run?: YeltRun
}

export function DockHeader({ main, run }: DockHeaderProps) {
  const state = useYeltChat()
  const { view, follow, setFollow, newChat, setOpen } = state
  const allowed = useSettingsStore(({ settings }) => settings.yeltAllowScreen)
  const workspace = useShownWorkspace()
  const listed = view === 'list'
  const followLabel = follow
    ? 'Обновлять выбранную панель в Code по ходу работы. Выключить'
    : 'Следовать за рабочим контекстом YeltoAgent в Code'
  return (
    <header className="yelt-head">
      <span className="yelt-orb" data-busy={yeltBusy(state) || undefined} aria-hidden>
        🧭
      </span>
      <div className="yelt-title" role="status">
        <h2>{listed ? 'Чаты с YeltoAgent' : 'YeltoAgent'}</h2>
        <Status run={run} />
      </div>
      {main && workspace && (
        <Button
          kind="quiet"
          size="small"
          icon="folder"
          className="yelt-context"
          onClick={() => navigateToTarget({ workspaceId: workspace.id })}
          {...tip(`Контекст команды: ${workspace.root}. Открыть в Code`)}
        >
          <span className="ui-label">{workspace.name}</span>
        </Button>
      )}
      {!isPopoutWindow() && (
        <IconButton
          icon="pick"
          pressed={follow && allowed}
          disabled={!allowed && 'В настройках YeltoAgent запрещено менять экран'}
          label={followLabel}
          onClick={() => setFollow(!follow)}
        />
      )}
      <IconButton
        icon="sessions"
        pressed={listed}
        label={listed ? 'Вернуться к беседе' : 'История чатов'}
        onClick={() => useYeltChat.setState({ view: listed ? 'chat' : 'list' })}
      />
      <IconButton icon="plus" label="Новый чат" onClick={newChat} />
      {main && <IconButton icon="gear" label="Настройки YeltoAgent" onClick={() => openSettings('yelt')} />}
      <IconButton
        icon="close"
        aria-label="Закрыть"
        label={yeltBusy(state) ? 'Свернуть (Esc) — работа продолжится' : 'Закрыть (Esc)'}
        onClick={() => setOpen(false)}
      />
    </header>
  )
}
