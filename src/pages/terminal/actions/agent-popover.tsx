import { type ReactNode, useEffect, useRef, useState } from 'react'
import { Icon } from '#pages/kit/icons'
import { type Anchor, Button, IconButton, Popover, tip } from '#pages/kit/ui'
import { useSettingsStore } from '#pages/model/settings'
import { usePane } from '#pages/model/workspaces'
import { harnessCaps } from '#shared/harness'
import type { Pane } from '#shared/state'
import { type HandoffTarget, type NativeLink, neighbours } from '../neighbours.ts'
import { isPaneRuntimeStale, usePaneRuntime } from '../pane/runtime-store.ts'
import {
  type AgentSetting,
  ROUTER_ACCOUNT,
  restart,
  setAccount,
  setEffort,
  setModel,
  setPermissionMode,
  switchProgram,
} from './agent-actions.ts'
import { PROGRAMS, type Program, type ProgramId, programOf, providerLabel } from './agent-label.ts'
import { accountsFor, defaultAccountId, type ProviderAccount, useNetStore } from './network.ts'
import './actions.css'

interface ChipProps {
  label: ReactNode
  hint: string
  pressed: boolean
  danger?: boolean
  onClick(): void
}

const Chip = ({ label, hint, pressed, danger, onClick }: ChipProps) => (
  <button
    type="button"
    className={danger ? 'agent-chip danger' : 'agent-chip'}
    aria-pressed={pressed}
    onClick={onClick}
    {...tip(hint)}
  >
    {label}
  </button>
)

const Section = ({ title, aside, children }: { title: string; aside?: string; children: ReactNode }) => (
  <section className="agent-section">
    <h3>
      {title}
      {aside && <span>{aside}</span>}
    </h3>
    <div className="agent-chips">{children}</div>
  </section>
)

const accountLabel = ({ id, name, builtin, ready }: ProviderAccount): string =>
  (id === ROUTER_ACCOUNT ? 'Yelto Router' : builtin ? 'Основной' : name) + (ready ? '' : ' ⚠')

function accountHint({ id, email, ready, proxyId }: ProviderAccount): string {
  const parts =
    id === ROUTER_ACCOUNT
      ? ['Без подписки: оплата с баланса Yelto Router', !ready && 'войдите в аккаунт YeltoCode']
      : [email, ready ? 'вход есть' : 'входа нет — панель не запустится']
  return [...parts, proxyId && 'свой прокси'].filter(Boolean).join(' · ')
}

/** Whether the pane has a process; nothing until the answer comes. */
function useLive(paneId: string): boolean | undefined {
  const [live, setLive] = useState<boolean>()
  useEffect(() => {
    let gone = false
    yelto.ptyHas?.(paneId).then(
      (answer) => gone || setLive(answer),
      // Unknown stays unknown: every choice is saved all the same.
      () => {},
    )
    return () => {
      gone = true
    }
  }, [paneId])
  return live
}

function targetOf({ id, kind }: Program, pane: Pane, opencodeCmd: string): HandoffTarget {
  if (id === 'opencode') return { provider: id, agent: kind, customCommand: opencodeCmd || 'opencode' }
  return { provider: id === 'shell' ? undefined : id, agent: kind, customCommand: pane.customCommand }
}

const NO_LINKS: readonly NativeLink[] = []

export interface PaneAgentPopoverProps {
  workspaceId: string
  paneId: string
  at: Anchor
  onClose(): void
  /** Opens with the switch to this program chosen. */
  initialTarget?: ProgramId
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

function AgentSettings({ workspaceId, pane, program, at, onClose, initialTarget }: AgentSettingsProps) {
  const { agentOptions, conversations } = neighbours
  const [switchTo, setSwitchTo] = useState(() => PROGRAMS.find(({ id }) => id === initialTarget))
  const [note, setNote] = useState('')
  const live = useLive(pane.id)
  const status = neighbours.usePaneStatus(pane.id)
  const latestStatus = useRef(status)
  latestStatus.current = status
  const opencodeCmd = useSettingsStore(({ settings }) => settings.opencodeCmd)
  const links = conversations?.useLinks(pane.conversationId) ?? NO_LINKS
  const working = status === 'working'
  const setting: AgentSetting = { workspaceId, pane, program, live, status: () => latestStatus.current }

  const keepsConversation =
    status !== undefined && (!!pane.conversationId || program.id !== 'claude' || !!pane.agentSessionId)
  const outlook = keepsConversation
    ? 'Агент вернётся в ту же сессию.'
    : 'Беседа восстановится, только если агент уже успел её начать.'
  /** Closes after a restart; else says why there was none. */
  const finish = (problem: string | undefined): void => {
    if (problem === '') onClose()
    else if (problem) setNote(problem)
  }
  const target = switchTo && targetOf(switchTo, pane, opencodeCmd)

  return (
    <Popover at={at} align="end" label="Агент, модель и усилия панели" className="agent-popover" onClose={onClose}>
      <header>
        <Icon name={program.icon} />
        <span className="agent-title">{pane.title}</span>
        <IconButton icon="close" label="Закрыть (Esc)" size={12} onClick={onClose} />
      </header>
      {conversations && (
        <Section title="Агент">
          {PROGRAMS.map((other) => (
            <Chip
              key={other.id}
              label={other.label}
              pressed={other.id === program.id}
              hint={
                other.id === program.id
                  ? `Панель уже работает в ${other.label}`
                  : `Перенести беседу в ${other.label} и перезапустить панель`
              }
              onClick={() => {
                if (other.id === program.id) return
                setNote('')
                setSwitchTo(other)
              }}
            />
          ))}
        </Section>
      )}
      {conversations && target && (
        <conversations.HandoffDialog
          inline
          conversationId={pane.conversationId}
          target={target}
          paneId={pane.id}
          accountId={pane.accountId}
          warning={working ? 'агент сейчас работает — незаконченный ответ прервётся' : undefined}
          onCancel={() => setSwitchTo(undefined)}
          onDone={(outcome) => {
            setSwitchTo(undefined)
            finish(switchProgram(setting, target, outcome))
          }}
        />
      )}
      {!switchTo && links.length > 1 && (
        <p className="action-note">
          Беседа уже живёт в: {links.map(({ provider }) => providerLabel(provider)).join(', ')}.
        </p>
      )}
      {agentOptions && <ProgramOptions setting={setting} onNote={setNote} />}
      <Accounts setting={setting} onNote={setNote} />
      <Running pane={pane} program={program} />
      <p className="action-note">
        {live === false
          ? 'Процесс не запущен — всё сохранится и применится при следующем старте.'
          : (program.id === 'claude'
              ? 'Усилия применяются сразу, модель — после перезапуска.'
              : 'Модель и усилия применяются после перезапуска.') +
            (working ? ' Агент сейчас работает — команда выполнится после его ответа.' : '')}
      </p>
      {note && (
        <p className="agent-news" role="status">
          {note}
        </p>
      )}
      <Button
        disabled={live === false}
        onClick={async () => finish(await restart(setting))}
        {...tip(
          live === false
            ? 'Процесс не запущен — перезапускать нечего'
            : `Поднять процесс заново с новыми флагами. ${outlook}`,
        )}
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

function ProgramOptions({ setting, onNote }: PartProps) {
  const options = neighbours.agentOptions!
  const modelsOf = options.useModelCatalogs()
  const { pane, program } = setting
  const { EffortPicker } = options
  const offered = harnessCaps(program.id).permissionModes
  return (
    <>
      {program.id !== 'opencode' && (
        <>
          <Section title="Модель">
            {modelsOf(program.id, pane.model).map(({ value, label, title }) => (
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
              steps={options.effortsFor(program.id)}
              onChange={async (effort) => onNote(await setEffort(setting, effort))}
            />
          </Section>
        </>
      )}
      <Section title="Режим прав">
        {options.permissionModes
          .filter(({ value }) => value === '' || offered.includes(value))
          .map(({ value, label, title, danger }) => (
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
      <p className="action-note">Режим прав меняется только при перезапуске панели.</p>
    </>
  )
}

function Accounts({ setting, onNote }: PartProps) {
  const { pane, program } = setting
  const snapshot = useNetStore((state) => state.snapshot)
  useEffect(() => void useNetStore.getState().load(), [])
  const accounts = accountsFor(snapshot, program.id)
  if (accounts.length < 2) return null
  const byDefault = defaultAccountId(snapshot, program.id)
  return (
    <>
      <Section title="Аккаунт">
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
      <p className="action-note">
        {snapshot?.policy.mode === 'system'
          ? 'Аккаунт меняется только при перезапуске панели. Сеть приложение не трогает — панель ходит как весь компьютер.'
          : 'Аккаунт (и его прокси) меняется только при перезапуске панели.'}
      </p>
    </>
  )
}

/** What the program runs with, when that is not what the pane is set to. */
function Running({ pane, program }: { pane: Pane; program: Program }) {
  const runtime = usePaneRuntime(pane.id)
  const accounts = useNetStore(({ snapshot }) => snapshot)
  if (program.id === 'opencode' || !runtime || !isPaneRuntimeStale(runtime, pane)) return null
  const { model, effort, permissionMode, accountId } = runtime
  const known = accountsFor(accounts, program.id)
  const account = accountId ? (known.find(({ id }) => id === accountId)?.name ?? 'аккаунт') : known[1] && 'основной'
  const parts = [
    neighbours.agentOptions?.modelLabel(program.id, model),
    effort,
    neighbours.agentOptions?.permissionModeLabel(permissionMode),
    account,
  ]
  return (
    <p className="agent-news" {...tip('Настройки заданы, но процесс запущен с прежними')}>
      ⚡ Сейчас запущено: {parts.filter(Boolean).join('·') || 'авто'}
    </p>
  )
}
