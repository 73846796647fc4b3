import type { QuickAction } from '#pages/harness'
import { Icon } from '#pages/kit/icons'
import { Button, IconButton, tip } from '#pages/kit/ui'
import { useSettingsStore } from '#pages/model/settings'
import { offeredQuickActions } from '#pages/palette'
import type { AppSettings } from '#shared/settings'
import { SettingToggle } from '../controls/bound.tsx'
import { ConfirmButton } from '../controls/confirm-button.tsx'
import { Group, Hint } from '../controls/layout.tsx'
import { Slider } from '../controls/slider.tsx'
import { shownQuickActions } from './quick-bar.ts'
import './quick-bar.css'

const MODES: readonly { id: AppSettings['quickBarMode']; label: string }[] = [
  { id: 'manual', label: 'Собрать вручную' },
  { id: 'auto', label: 'Самые частые' },
]

export function QuickBarGroup() {
  const mode = useSettingsStore(({ settings }) => settings.quickBarMode)
  return (
    <Group title="Панель быстрого доступа">
      <Hint>
        Полоса над терминалами воркспейса. Любое действие из меню ⋯ можно вывести сюда кнопкой — или доверить это
        счётчику нажатий.
      </Hint>
      <div className="settings-choice">
        {MODES.map(({ id, label }) => (
          <button
            key={id}
            type="button"
            aria-pressed={id === mode}
            onClick={() => useSettingsStore.getState().update({ quickBarMode: id })}
          >
            {label}
          </button>
        ))}
      </div>
      {mode === 'auto' ? <AutoBar /> : <ManualBar />}
      <SettingToggle
        name="limitsShow"
        label="Шкалы лимитов Claude и Codex"
        hintText="Остаток подписок агентов. Какие именно шкалы показывать — в разделе «Лимиты»."
      />
      <SettingToggle
        name="quickBarVoice"
        label="Микрофон"
        hintText="Голосовой ввод в активный терминал. Выключенный микрофон в шапке не занимает места, горячие клавиши продолжают работать."
      />
    </Group>
  )
}

type Counts = AppSettings['quickBarCounts']

const pressesOf = ({ id }: QuickAction, counts: Counts): string => (counts[id] ? ` · нажатий: ${counts[id]}` : '')

function ManualBar() {
  const { quickBarItems: items, quickBarCounts: counts } = useSettingsStore(({ settings }) => settings)
  const setItems = (quickBarItems: string[]) => useSettingsStore.getState().update({ quickBarItems })
  const offered = offeredQuickActions()
  const listed = items.flatMap((item) => offered.find(({ id }) => id === item) ?? [])
  const others = offered.filter(({ id }) => !items.includes(id))

  /** Neighbours on the screen change places; what stands between them unseen stays where it is. */
  function exchange(one: QuickAction | undefined, other: QuickAction | undefined) {
    if (!one || !other) return
    setItems(items.map((id) => (id === one.id ? other.id : id === other.id ? one.id : id)))
  }
  return (
    <>
      <h3>В панели ({listed.length}) — порядок слева направо</h3>
      {listed.length === 0 && <Hint>Пусто — в шапке останутся только меню ⋯ и виджеты ниже.</Hint>}
      <ul className="quick-list">
        {listed.map((action, place) => (
          <li key={action.id} {...tip(action.hint)}>
            <Icon name={action.icon} />
            <span>{action.label + pressesOf(action, counts)}</span>
            <MoveButton
              sign="↑"
              label="Выше (левее в панели)"
              disabled={place === 0}
              onClick={() => exchange(action, listed[place - 1])}
            />
            <MoveButton
              sign="↓"
              label="Ниже (правее в панели)"
              disabled={place === listed.length - 1}
              onClick={() => exchange(action, listed[place + 1])}
            />
            <IconButton
              icon="close"
              size={12}
              label="Убрать из панели (действие останется в меню ⋯)"
              onClick={() => setItems(items.filter((id) => id !== action.id))}
            />
          </li>
        ))}
      </ul>
      {others.length > 0 && <h3>Можно добавить</h3>}
      <div className="quick-others">
        {others.map((action) => (
          <Button
            key={action.id}
            icon={action.icon}
            {...tip(action.hint)}
            onClick={() => setItems([...items, action.id])}
          >
            {action.label + pressesOf(action, counts)}
          </Button>
        ))}
      </div>
    </>
  )
}

interface MoveButtonProps {
  sign: string
  label: string
  disabled: boolean
  onClick(): void
}

const MoveButton = ({ sign, label, ...button }: MoveButtonProps) => (
  <button type="button" className="ui-icon-button" aria-label={label} {...tip(label)} {...button}>
    {sign}
  </button>
)

function AutoBar() {
  const { settings, update } = useSettingsStore()
  const { quickBarAutoCount: size, quickBarCounts: counts } = settings
  return (
    <>
      <Slider
        label={`Сколько кнопок держать: ${size}`}
        hintText="Чем реже действие нажимают, тем быстрее его вытеснит соседнее. Пока статистики нет, панель заполняется обычным порядком списка."
        min={1}
        max={8}
        value={size}
        onChange={(quickBarAutoCount) => update({ quickBarAutoCount })}
      />
      <h3>Сейчас в панели</h3>
      <ul className="quick-list">
        {shownQuickActions(settings).map((action) => (
          <li key={action.id} {...tip(action.hint)}>
            <Icon name={action.icon} />
            <span>{action.label + (pressesOf(action, counts) || ' · пока не нажимали')}</span>
          </li>
        ))}
      </ul>
      <ConfirmButton
        label="Сбросить статистику нажатий"
        confirmLabel="Обнулить счётчики? Нажмите ещё раз"
        disabled={Object.keys(counts).length === 0}
        onConfirm={() => update({ quickBarCounts: {} })}
      />
    </>
  )
}
