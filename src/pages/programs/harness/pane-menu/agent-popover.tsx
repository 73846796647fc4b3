import { useCallback, useRef, useState } from 'react'
import { Icon } from '#pages/kit/icons'
import { isPopoutWindow } from '#pages/kit/system'
import { AIMED_CLICKS_ONLY, type Anchor, Button, Hint, IconButton, Popover, tip, useLoad } from '#pages/kit/ui'
import {
  effortsFor,
  modelLabel,
  permissionModeLabel,
  permissionModesFor,
  useModelCatalogs,
} from '#pages/model/agent-options'
import { openSettings } from '#pages/model/modes'
import { isPaneRuntimeStale, usePaneRuntime } from '#pages/model/pane-runtime'
import { usePaneStatus } from '#pages/model/statuses'
import { usePane } from '#pages/model/workspaces'
import { accountsFor, defaultAccountId, useNetSnapshot } from '#pages/programs/network'
import type { ModelOption } from '#shared/programs/harness'
import { CLAUDE_ROUTER_ID, type ProviderAccount } from '#shared/programs/network'
import type { ProviderId } from '#shared/programs/sessions'
import type { Pane } from '#shared/window/state'
import { EffortPicker } from '../options/effort-picker.tsx'
import {
  type AgentSetting,
  ELSEWHERE,
  restart,
  setAccount,
  setEffort,
  setModel,
  setPermissionMode,
} from './agent-actions.ts'
import { type Program, programOf } from './agent-label.ts'
import { AgentSwitch } from './agent-switch.tsx'
import { Chip, Section } from './chips.tsx'
import './actions.css'

const accountLabel = ({ id, name, builtin, ready }: ProviderAccount): string =>
  (id === CLAUDE_ROUTER_ID ? 'Yelto Router' : builtin ? 'Основной' : name) + (ready ? '' : ' ⚠')

function accountHint({ id, email, ready, builtin, proxyId }: ProviderAccount): string {
  // The program's own login is its own matter: it may also have a key that we don't know of.
  const lacking = builtin ? 'входа не видно — программа спросит сама' : 'входа нет — панель не запустится'
  const parts =
    id === CLAUDE_ROUTER_ID
      ? ['Без подписки: оплата с баланса Yelto Router', !ready && 'войдите в аккаунт YeltoCode']
      : [email, ready ? 'вход есть' : lacking]
  return [...parts, proxyId && 'свой прокси'].filter(Boolean).join(' · ')
}

/** A start takes its options along at once, and may then prepare a copy of the project for minutes. */
const isUnderWay = async (paneId: string): Promise<boolean> =>
  (await yelto.ptyHas(paneId)) || (await yelto.paneStartStage(paneId)) === 'starting'

/** Whether the pane has a process, or gets one now; nothing until the answer comes. */
function useLive(paneId: string): boolean | undefined {
  // After a failure it stays unknown: every choice is saved all the same.
  return useLoad(useCallback(() => isUnderWay(paneId), [paneId])).value
}

export interface PaneAgentPopoverProps {
  workspaceId: string
  paneId: string
  at: Anchor
  /** Opens with the switch to this program chosen. */
  initialTarget?: ProviderId
  onClose(): void
}

export function PaneAgentPopover({ workspaceId, paneId, ...rest }: PaneAgentPopoverProps) {
  const pane = usePane(workspaceId, paneId)
  const program = pane && programOf(pane)
  return program ? <AgentSettings workspaceId={workspaceId} pane={pane} program={program} {...rest} /> : null
}

interface AgentSettingsProps extends Omit<PaneAgentPopoverProps, 'paneId'> {
  pane: Pane
  program: Program
}

function AgentSettings({ workspaceId, pane, program, at, initialTarget, onClose }: AgentSettingsProps) {
  const [note, setNote] = useState('')
  const live = useLive(pane.id)
  const status = usePaneStatus(pane.id)
  const latestStatus = useRef(status)
  latestStatus.current = status
  const working = status === 'working'
  const setting: AgentSetting = { workspaceId, pane, program, live, status: () => latestStatus.current }

  const keepsConversation =
    status !== undefined && (!!pane.conversationId || program.id !== 'claude' || !!pane.agentSessionId)
  const outlook = keepsConversation
    ? 'Агент вернётся в ту же сессию.'
    : 'Беседа восстановится, только если агент уже успел её начать.'
  function whenApplied(): string {
    if (live === false) return 'Процесс не запущен — всё сохранится и применится при следующем старте.'
    if (program.id !== 'claude') return program.model ? 'Модель и усилия применяются после перезапуска.' : ''
    const queued = working ? ' Агент сейчас работает — команда выполнится после его ответа.' : ''
    return `Усилия применяются сразу, модель — после перезапуска.${queued}`
  }
  const hint = whenApplied()
  /** Closes after a restart; else says why there was none. */
  const finish = (problem: string | undefined): void => {
    if (problem === '') onClose()
    else if (problem) setNote(problem)
  }

  return (
    <Popover at={at} align="end" label="Агент, модель и усилия панели" className="agent-popover" onClose={onClose}>
      <header>
        <Icon name={program.icon} />
        <span className="agent-title">{pane.title}</span>
        <IconButton icon="close" label="Закрыть (Esc)" size={12} onClick={onClose} />
      </header>
      <AgentSwitch
        setting={setting}
        initialTarget={initialTarget}
        onChoose={() => setNote('')}
        onSwitched={(restarted) => finish(restarted ? '' : ELSEWHERE)}
      />
      <ProgramOptions key={program.id} setting={setting} onNote={setNote} />
      <Accounts setting={setting} onNote={setNote} onClose={onClose} />
      <Running pane={pane} program={program} />
      {hint && <Hint>{hint}</Hint>}
      {note && (
        <p className="agent-news" role="status">
          {note}
        </p>
      )}
      <Button
        disabled={live === false && 'Процесс не запущен — перезапускать нечего'}
        onClick={async () => finish(await restart(setting))}
        {...AIMED_CLICKS_ONLY}
        {...tip(`Поднять процесс заново с новыми флагами. ${outlook}`)}
      >
        ↻ Перезапустить{keepsConversation ? ' (беседа сохранится)' : ''}
      </Button>
    </Popover>
  )
}

interface PartProps {
  setting: AgentSetting
  onNote(note: string): void
}

/** The program may tell its list while this one is open: what comes is added behind the others. */
function useSteadyModels({ pane, program }: AgentSetting): readonly ModelOption[] {
  const models = useModelCatalogs()(program.id, pane.model)
  const shown = useRef(models)
  const added = models.filter(({ value }) => !shown.current.some((model) => model.value === value))
  if (added.length > 0) shown.current = [...shown.current, ...added]
  return shown.current
}

function ProgramOptions({ setting, onNote }: PartProps) {
  const { pane, program } = setting
  const models = useSteadyModels(setting)
  const modes = permissionModesFor(program.id)
  return (
    <>
      {program.model && (
        <>
          <Section title="Модель">
            {models.map(({ value, label, title }) => (
              <Chip
                key={value}
                label={label}
                hint={title}
                pressed={value === (pane.model ?? '')}
                onClick={() => onNote(setModel(setting, value))}
              />
            ))}
          </Section>
          <Section title="Усилия" aside={pane.effort || 'авто'}>
            <EffortPicker
              value={pane.effort ?? ''}
              steps={effortsFor(program.id)}
              onChange={async (effort) => onNote(await setEffort(setting, effort))}
            />
          </Section>
        </>
      )}
      {modes.length > 1 && (
        <>
          <Section title="Режим прав">
            {modes.map(({ value, label, title, danger }) => (
              <Chip
                key={value}
                label={label}
                hint={title}
                danger={danger}
                pressed={value === (pane.permissionMode ?? '')}
                onClick={async () => {
                  const note = await setPermissionMode(setting, value)
                  if (note) onNote(note)
                }}
              />
            ))}
          </Section>
          <Hint>Режим прав меняется только при перезапуске панели.</Hint>
        </>
      )}
    </>
  )
}

function Accounts({ setting, onNote, onClose }: PartProps & { onClose(): void }) {
  const { pane, program } = setting
  const snapshot = useNetSnapshot()
  const accounts = accountsFor(snapshot, program.id)
  if (accounts.length < 2) return null
  const byDefault = defaultAccountId(snapshot, program.id)
  function configure() {
    onClose()
    openSettings('network')
  }
  // The window of a single workspace has no settings screen.
  const link = !isPopoutWindow() && (
    <Button kind="link" {...tip('Прокси и аккаунты в настройках')} onClick={configure}>
      настроить
    </Button>
  )
  return (
    <>
      <Section title="Аккаунт" aside={link}>
        {accounts.map((account) => (
          <Chip
            key={account.id}
            label={accountLabel(account)}
            hint={accountHint(account)}
            pressed={account.id === (pane.accountId || byDefault)}
            onClick={() => onNote(setAccount(setting, account, account.id === byDefault))}
          />
        ))}
      </Section>
      <Hint>
        {snapshot?.policy.mode === 'system'
          ? 'Аккаунт меняется только при перезапуске панели. Сеть приложение не трогает — панель ходит как весь компьютер.'
          : 'Аккаунт (и его прокси) меняется только при перезапуске панели.'}
        {program.id === 'claude' &&
          !pane.accountId &&
          ' Сейчас выбран аккаунт по умолчанию: если в настройках он сменится, сменится и здесь.'}
      </Hint>
    </>
  )
}

/** What the program runs with, when that is not what the pane is set to. */
function Running({ pane, program }: { pane: Pane; program: Program }) {
  const runtime = usePaneRuntime(pane.id)
  const accounts = useNetSnapshot()
  // The pane may name no account, and the default one be another by now.
  const behind = accounts?.behind.find(({ paneId }) => paneId === pane.id)
  if (!program.model || !runtime || !(behind || isPaneRuntimeStale(runtime, pane))) return null
  const { model, effort, permissionMode, accountId = behind?.accountId } = runtime
  const known = accountsFor(accounts, program.id)
  const account = accountId ? (known.find(({ id }) => id === accountId)?.name ?? 'аккаунт') : known[1] && 'основной'
  const parts = [modelLabel(program.id, model), effort, permissionModeLabel(permissionMode), account]
  return (
    <p className="agent-news" {...tip('Настройки заданы, но процесс запущен с прежними')}>
      ⚡ Сейчас запущено: {parts.filter(Boolean).join('·') || 'авто'}
    </p>
  )
}
