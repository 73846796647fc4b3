import { useState } from 'react'
import { Icon } from '#pages/kit/icons'
import {
  Badge,
  Button,
  ConfirmButton,
  EditableLabel,
  Field,
  Group,
  Notice,
  Picker,
  Row,
  TextEntry,
  TextInput,
  Toggle,
} from '#pages/kit/ui'
import { openSettings } from '#pages/model/modes'
import { drawsWorkspace, gotoPane, shownWorkspaceId, useStore } from '#pages/model/workspaces'
import { programOptions } from '#shared/programs/harness'
import {
  type AccountPatch,
  type AccountProvider,
  CLAUDE_ROUTER_ID,
  type NetSnapshot,
  type ProviderAccount,
} from '#shared/programs/network'
import { proxyOptions } from './proxies.tsx'
import { accountsFor, defaultAccountId } from './store.ts'
import { useTask } from './use-task.ts'

const PROVIDERS = programOptions('accounts', 'short')

interface AccountsProps {
  snapshot: NetSnapshot
  onClose(): void
}

/** The program's own login runs in a pane of the shown workspace, on the account's route. */
async function openLoginPane(accountId: string): Promise<void> {
  const login = await yelto.netLoginCommand(accountId)
  const { workspaces, addPane, setPaneAgentOpts } = useStore.getState()
  const usable = workspaces.filter(({ root, archived }) => root && !archived)
  const workspace =
    usable.find(({ id }) => id === shownWorkspaceId()) ?? usable.find(({ id }) => drawsWorkspace(id)) ?? usable[0]
  if (!login) return
  if (!workspace) throw new Error('Вход идёт в панели терминала: сначала откройте воркспейс с папкой проекта.')
  const paneId = addPane(workspace.id, 'custom', 'grid', login.command, login.title)
  setPaneAgentOpts(workspace.id, paneId, { accountId })
  gotoPane(workspace.id, paneId)
}

function TokenField({ id, onDone }: { id: string; onDone(): void }) {
  const [token, setToken] = useState('')
  const { busy, error, run } = useTask()
  const save = () =>
    run(async () => {
      const stored = await yelto.netSetAccountToken(id, token)
      if (stored && !stored.ok) throw new Error(stored.error)
      onDone()
    })
  return (
    <>
      <Row>
        <TextEntry
          autoFocus
          type="password"
          label="Токен Claude Code"
          placeholder="sk-ant-oat…"
          value={token}
          onChange={setToken}
          action="Сохранить"
          busy={busy}
          onSubmit={save}
        />
      </Row>
      {error && <Notice kind="fail">{error}</Notice>}
    </>
  )
}

function loginState({ id, provider, builtin, ready }: ProviderAccount): string {
  if (ready) return 'вход есть'
  if (id === CLAUDE_ROUTER_ID) return 'войдите в аккаунт YeltoCode'
  if (builtin) return 'вход не найден — программа предложит его сама'
  if (provider !== 'claude') return 'входа нет'
  return 'входа нет. «Войти» возьмёт аккаунт Claude, открытый в браузере: для другого сначала выйдите там из прежнего'
}

function AccountCard({ account, snapshot, onClose }: AccountsProps & { account: ProviderAccount }) {
  const { id, provider, name, builtin, ready, email, proxyId = '', strict = false } = account
  const { mode } = snapshot.policy
  const { error, run } = useTask()
  const [pasting, setPasting] = useState(false)
  const update = (patch: AccountPatch) => run(() => yelto.netUpdateAccount(id, patch))
  const choosable = provider === 'claude' && accountsFor(snapshot, provider).length > 1
  const isDefault = defaultAccountId(snapshot, provider) === id
  const title = builtin && id !== CLAUDE_ROUTER_ID ? `${name} · основной` : name
  return (
    <li className="ui-card net-card" aria-label={title}>
      <header>
        <Icon name={provider} />
        {builtin ? <span>{title}</span> : <EditableLabel value={name} onSubmit={(next) => update({ name: next })} />}
        {choosable && isDefault && <Badge tone="accent">по умолчанию</Badge>}
        <div className="net-actions">
          {choosable && !isDefault && ready && (
            <Button size="small" onClick={() => run(() => yelto.netSetPolicy({ claudeAccountId: id }))}>
              По умолчанию
            </Button>
          )}
          {id === CLAUDE_ROUTER_ID && (
            <Button size="small" onClick={() => openSettings('router')}>
              Настроить
            </Button>
          )}
          {!builtin && (
            <>
              <Button size="small" onClick={() => run(() => openLoginPane(id).then(onClose))}>
                {ready ? 'Войти заново' : 'Войти'}
              </Button>
              {provider === 'claude' && (
                <Button size="small" aria-expanded={pasting} onClick={() => setPasting(!pasting)}>
                  Вставить токен
                </Button>
              )}
              <ConfirmButton
                size="small"
                label="Удалить"
                confirmLabel="Точно удалить?"
                onConfirm={() => run(() => yelto.netRemoveAccount(id))}
              />
            </>
          )}
        </div>
      </header>
      <p className="net-state" data-color={ready || (builtin && id !== CLAUDE_ROUTER_ID) ? undefined : 'warn'}>
        {[email, loginState(account)].filter(Boolean).join(' · ')}
      </p>
      {pasting && <TokenField id={id} onDone={() => setPasting(false)} />}
      {mode !== 'system' && (
        <Row>
          <Picker
            label={`Прокси аккаунта «${title}»`}
            value={proxyId}
            options={proxyOptions(snapshot.proxies, 'Прокси по умолчанию')}
            onChange={(next) => update({ proxyId: next })}
          />
          <Toggle
            label="Только через прокси"
            checked={strict || mode === 'strict'}
            disabled={mode === 'strict'}
            onChange={(next) => update({ strict: next })}
          />
        </Row>
      )}
      {error && <Notice kind="fail">{error}</Notice>}
    </li>
  )
}

export function Accounts({ snapshot, onClose }: AccountsProps) {
  const [provider, setProvider] = useState<AccountProvider>('claude')
  const [name, setName] = useState('')
  const { busy, error, run } = useTask()
  const add = () =>
    run(async () => {
      await yelto.netAddAccount(provider, name)
      setName('')
    })
  return (
    <Group title="Аккаунты">
      <ul className="net-cards">
        {PROVIDERS.flatMap(({ value }) => accountsFor(snapshot, value)).map((account) => (
          <AccountCard key={account.id} account={account} snapshot={snapshot} onClose={onClose} />
        ))}
      </ul>
      <Field
        label="Ещё один аккаунт"
        hintText="Аккаунты работают одновременно. Какой из них у панели, выбирается в её меню: «⋯» → «Модель и усилия». Чаты, задачи и YeltoAgent работают в аккаунте по умолчанию, а с Codex — в основном."
      >
        <div className="net-new-account">
          <Picker<AccountProvider> label="Программа" value={provider} options={PROVIDERS} onChange={setProvider} />
          <TextInput
            label="Название аккаунта"
            placeholder="Название, например «Рабочий»"
            value={name}
            onChange={setName}
            onEnter={add}
          />
          <Button disabled={busy} onClick={add}>
            Добавить аккаунт
          </Button>
        </div>
        {!snapshot.encrypted && provider === 'claude' && (
          <Notice kind="warn">
            Ключница ОС недоступна: вход в ещё один аккаунт Claude не сохранится. Откройте её и перезапустите YeltoCode.
          </Notice>
        )}
        {error && <Notice kind="fail">Не сохранено: {error}</Notice>}
      </Field>
    </Group>
  )
}
