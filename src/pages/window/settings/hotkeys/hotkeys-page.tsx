import {
  HOTKEY_ACTIONS,
  HOTKEY_GROUPS,
  type HotkeyAction,
  hotkeyAction,
  hotkeyConflicts,
  hotkeyFor,
  isHotkeyCustom,
} from '#pages/kit/hotkeys'
import { isMacPlatform } from '#pages/kit/system'
import { ConfirmButton, Field, Group, Hint, type Option, Picker, Toggle } from '#pages/kit/ui'
import { useSettingsStore } from '#pages/model/settings'
import type { AppSettings } from '#shared/programs/settings'
import { HotkeyRow } from './hotkey-row.tsx'
import { ShotHotkey } from './shot-hotkey.tsx'
import './hotkeys.css'

const PTT_MODES: readonly Option<AppSettings['pushToTalkMode']>[] = [
  { value: 'hold', label: 'Зажать и держать' },
  { value: 'toggle', label: 'Нажал / нажал ещё раз' },
]

export function HotkeysPage() {
  const { hotkeys, hotkeysEnabled } = useSettingsStore(({ settings }) => settings)
  const { update } = useSettingsStore.getState()
  const [reload, devTools] = isMacPlatform() ? ['⌘R', '⌥⌘I'] : ['Ctrl+Shift+R', 'Ctrl+Shift+I']
  return (
    <>
      <Group>
        <Toggle
          label="Хоткеи приложения"
          hintText={`Выключено — окно не перехватывает комбинации приложения, и всё уходит в терминал как обычный ввод. Не отключаются Ctrl+F5 / ${reload} (перезагрузка интерфейса), F11 (полный экран), F12 / ${devTools} (DevTools) и глобальный хоткей снимка.`}
          checked={hotkeysEnabled !== false}
          onChange={(on) => update({ hotkeysEnabled: on })}
        />
        <Hint>
          Комбинация опознаётся по физической клавише, поэтому на русской раскладке хоткеи работают так же. Нажмите поле
          справа и нажмите нужное сочетание; Backspace выключает действие, Esc отменяет запись. Годятся и боковые кнопки
          мыши («назад» / «вперёд» и средняя) — например, чтобы держать ими голос; левую и правую приложение не отдаёт.
        </Hint>
      </Group>
      {HOTKEY_GROUPS.map((group) => (
        <Group key={group} title={group}>
          {group === 'Голос' && <PushToTalkMode />}
          {HOTKEY_ACTIONS.filter((action) => action.group === group).map((action) =>
            action.kind === 'system' ? (
              <ShotHotkey key={action.id} action={action} />
            ) : (
              <ActionRow key={action.id} action={action} />
            ),
          )}
        </Group>
      ))}
      <Group>
        <ConfirmButton
          label="Сбросить все хоткеи"
          confirmLabel="Сбросить все свои комбинации? Нажмите ещё раз"
          disabled={Object.keys(hotkeys).length === 0 && 'Все комбинации и так по умолчанию'}
          onConfirm={() => update({ hotkeys: {} })}
        />
        <Hint>Вернёт комбинации по умолчанию — включая выключенные действия.</Hint>
      </Group>
    </>
  )
}

/** The first other action with the same combination. */
function clashOf(id: string, settings: Pick<AppSettings, 'hotkeys'>): string | undefined {
  const claims = hotkeyConflicts(settings).get(hotkeyFor(settings, id))
  const other = claims?.find((claim) => claim !== id)
  return other && hotkeyAction(other)?.label
}

function ActionRow({ action: { id, label, hint } }: { action: HotkeyAction }) {
  const settings = useSettingsStore((store) => store.settings)
  const { update } = useSettingsStore.getState()
  const { [id]: _own, ...others } = settings.hotkeys
  return (
    <HotkeyRow
      label={label}
      hint={hint}
      combo={hotkeyFor(settings, id)}
      onChange={(combo) => update({ hotkeys: { ...others, [id]: combo } })}
      onReset={() => update({ hotkeys: others })}
      custom={isHotkeyCustom(settings, id)}
      clash={clashOf(id, settings)}
    />
  )
}

function PushToTalkMode() {
  const mode = useSettingsStore(({ settings }) => settings.pushToTalkMode)
  return (
    <Field
      label="Как работает клавиша голоса"
      hintText="«Зажать и держать» — говорите, пока держите клавишу. «Нажал / нажал ещё раз» — удобно для длинной диктовки, когда держать неудобно. В обоих случаях текст встаёт в активную панель одним куском, когда сеанс закончен."
    >
      <Picker
        value={mode}
        options={PTT_MODES}
        label="Как работает клавиша голоса"
        onChange={(next) => useSettingsStore.getState().update({ pushToTalkMode: next })}
      />
    </Field>
  )
}
