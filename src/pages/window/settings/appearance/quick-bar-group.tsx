import { Icon } from '#pages/kit/icons'
import { Button, ConfirmButton, Group, Hint, IconButton, type Option, Segmented, Slider, tip } from '#pages/kit/ui'
import { QUICK_ACTIONS, type QuickAction, resolveQuickBar } from '#pages/model/actions'
import { SettingToggle, useSettingsStore } from '#pages/model/settings'
import type { AppSettings } from '#shared/programs/settings'
import './quick-bar.css'

const MODES: readonly Option<AppSettings['quickBarMode']>[] = [
  { value: 'manual', label: 'Собрать вручную' },
  { value: 'auto', label: 'Самые частые' },
]

export function QuickBarGroup() {
  const mode = useSettingsStore(({ settings }) => settings.quickBarMode)
  return (
    <Group title="Панель быстрого доступа">
      <Hint>
        Полоса над терминалами воркспейса. Любое действие из меню ⋯ можно вывести сюда кнопкой — или доверить это
        счётчику нажатий.
      </Hint>
      <Segmented
        label="Как собирать панель"
        value={mode}
        options={MODES}
        onChange={(quickBarMode) => useSettingsStore.getState().update({ quickBarMode })}
      />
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
  const others = QUICK_ACTIONS.filter(({ id }) => !items.includes(id))

  function move(place: number, delta: number) {
    const order = [...items]
    order.splice(place + delta, 0, ...order.splice(place, 1))
    setItems(order)
  }
  return (
    <>
      <h3>В панели ({items.length}) — порядок слева направо</h3>
      {items.length === 0 && <Hint>Пусто — в шапке останутся только меню ⋯ и виджеты ниже.</Hint>}
      <ul className="quick-list">
        {items.map((item, place) => {
          // The setting may name an action of another version.
          const action = QUICK_ACTIONS.find(({ id }) => id === item)
          return (
            action && (
              <li key={item} {...tip(action.hint)}>
                <Icon name={action.icon} />
                <span>{action.label + pressesOf(action, counts)}</span>
                <IconButton
                  icon="chevron-down"
                  size={12}
                  className="quick-up"
                  label="Выше (левее в панели)"
                  disabled={place === 0}
                  onClick={() => move(place, -1)}
                />
                <IconButton
                  icon="chevron-down"
                  size={12}
                  label="Ниже (правее в панели)"
                  disabled={place === items.length - 1}
                  onClick={() => move(place, +1)}
                />
                <IconButton
                  icon="close"
                  size={12}
                  label="Убрать из панели (действие останется в меню ⋯)"
                  onClick={() => setItems(items.filter((id) => id !== item))}
                />
              </li>
            )
          )
        })}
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
        {resolveQuickBar(settings).map((action) => (
          <li key={action.id} {...tip(action.hint)}>
            <Icon name={action.icon} />
            <span>{action.label + (pressesOf(action, counts) || ' · пока не нажимали')}</span>
          </li>
        ))}
      </ul>
      <ConfirmButton
        label="Сбросить статистику нажатий"
        confirmLabel="Обнулить счётчики? Нажмите ещё раз"
        disabled={Object.keys(counts).length === 0 && 'Счётчики и так пусты'}
        onConfirm={() => update({ quickBarCounts: {} })}
      />
    </>
  )
}
