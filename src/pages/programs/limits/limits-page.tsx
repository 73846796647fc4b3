import { useEffect, useState } from 'react'
import { Button, Group, Hint, Row, Toggle } from '#pages/kit/ui'
import { openSettings } from '#pages/model/modes'
import { useSettingsStore } from '#pages/model/settings'
import { fmtWhen } from '#shared/base'
import { LIMIT_PROVIDERS, type LimitItem, limitKey, providerKey } from '#shared/programs/limits'
import { staleNote, valueText } from './gauges/look.ts'
import { refreshLimits, useLimitsStore } from './store.ts'
import './limits-page.css'

type Provider = (typeof LIMIT_PROVIDERS)[number]

const TEXTS: Record<Provider['id'], { source: string; missing: string }> = {
  claude: {
    source:
      'Данные основного аккаунта, те же, что у /usage в Claude Code: сессия 5 ч, неделя и недельные лимиты по моделям.',
    missing:
      'Сейчас нет данных: не найден вход Claude Code (~/.claude/.credentials.json) либо Anthropic временно не отвечает. Войдите в claude, если ещё не входили, — шкалы появятся сами после следующего опроса.',
  },
  codex: {
    source: 'Данные основного аккаунта из самого Codex CLI (account/rateLimits) — окна и проценты, как у /status.',
    missing:
      'Сейчас нет данных: не отвечает команда Codex из раздела «Агенты» (нужен установленный и авторизованный codex).',
  },
}

const { getState } = useSettingsStore

function setShown(key: string, shown: boolean) {
  const others = getState().settings.limitsHidden.filter((hidden) => hidden !== key)
  getState().update({ limitsHidden: shown ? others : [...others, key] })
}

/** Which gauges the head of the window has. */
export function LimitsPage() {
  const { limitsShow } = useSettingsStore(({ settings }) => settings)
  const snap = useLimitsStore((store) => store.snap)
  const [isAsked, setAsked] = useState(false)
  useEffect(() => void refreshLimits(true).then(() => setAsked(true)), [])
  // Not that of the last try, which may have failed.
  const updatedAt = Math.max(0, ...(snap?.limits.map(({ fetchedAt }) => fetchedAt) ?? []))
  return (
    <>
      <Group>
        <Toggle
          label="Показывать шкалы лимитов в шапке"
          hintText="«Топливные» полоски справа вверху: заполнение = сколько осталось до сброса. Клик по ним открывает этот раздел."
          checked={limitsShow}
          onChange={(on) => getState().update({ limitsShow: on })}
        />
      </Group>
      {LIMIT_PROVIDERS.map((provider) => (
        <ProviderGroup
          key={provider.id}
          provider={provider}
          isAsked={isAsked}
          limits={snap?.limits.filter((item) => item.provider === provider.id) ?? []}
        />
      ))}
      <Group title="Как часто обновляется">
        <Hint>
          Шкалы обновляются раз в 5 минут. На более частые запросы Anthropic не отвечает, а если просит подождать, шкалы
          Claude обновятся позже.
        </Hint>
        {updatedAt > 0 && <Hint>Последнее обновление: {fmtWhen(updatedAt)}</Hint>}
      </Group>
    </>
  )
}

interface ProviderGroupProps {
  provider: Provider
  /** The answer has come, or none will. */
  isAsked: boolean
  limits: readonly LimitItem[]
}

function ProviderGroup({ provider: { id, label }, isAsked, limits }: ProviderGroupProps) {
  const { limitsShow, limitsHidden } = useSettingsStore(({ settings }) => settings)
  const now = useLimitsStore((store) => store.now)
  const key = providerKey(id)
  const shown = !limitsHidden.includes(key)
  return (
    <Group title={label}>
      <Toggle
        label={`Показывать лимиты ${label}`}
        hintText={TEXTS[id].source}
        checked={shown}
        disabled={!limitsShow}
        onChange={(on) => setShown(key, on)}
      />
      {limits.length === 0 && <Hint>{isAsked ? TEXTS[id].missing : 'Узнаю, сколько осталось…'}</Hint>}
      {limits.length === 0 && isAsked && id === 'codex' && (
        <Row>
          <Button onClick={() => openSettings('agents')}>Открыть раздел «Агенты»</Button>
        </Row>
      )}
      {limits.map((item) => (
        <Toggle
          key={limitKey(item)}
          indent
          label={item.label}
          aside={<span className="limit-left">осталось {valueText(item)}</span>}
          hintText={staleNote(item, now).trim()}
          checked={!limitsHidden.includes(limitKey(item))}
          disabled={!limitsShow || !shown}
          onChange={(on) => setShown(limitKey(item), on)}
        />
      ))}
    </Group>
  )
}
