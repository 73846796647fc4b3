import { useState } from 'react'
import { platformId } from '#pages/kit/system'
import { Button, Group, Hint, IconButton, type Option, Picker, Row, Slider } from '#pages/kit/ui'
import { SettingNumber, SettingToggle, useOwnSounds, useSettingsStore } from '#pages/model/settings'
import { BUILTIN_SOUNDS, playSound, SoundPicker } from '#pages/model/sounds'
import { CUSTOM_SOUND, SOUND_OFF } from '#shared/programs/settings'

/** The sound for all terminals, as it is set at this moment. */
function playCurrent(): void {
  const { soundId, soundVolume } = useSettingsStore.getState().settings
  playSound(soundId, soundVolume)
}

export function NotificationsPage() {
  const { notifyOnFinish: cards, returnScreen } = useSettingsStore(({ settings }) => settings)
  return (
    <>
      <Group title="Когда терминал закончил работу">
        <SettingToggle
          name="soundOnFinish"
          label="Звук"
          hintText="Агент ждёт вас или закончил, или процесс панели завершился. Отдельному терминалу и воркспейсу можно задать свой звук в его меню: «Звук завершения» и «Звук воркспейса». Он сильнее этой галочки."
          event="sound_on_finish_toggled"
          onChange={(on) => on && playCurrent()}
        />
        {!['win32', 'darwin'].includes(platformId()) && (
          <SettingToggle
            name="notifySystem"
            label="Системное уведомление"
            hintText="Уведомление операционной системы, когда YeltoCode в фоне: агент ждёт ответа, закончил или упал. Клик ведёт к панели или чату."
            event="notify_system_toggled"
          />
        )}
        <SettingToggle
          name="notifyOnFinish"
          label="Карточка в углу экрана"
          hintText="Справа внизу: какой терминал или чат ждёт вас либо закончил, и начало последнего ответа. ▸ — развернуть (весь ответ + поле ответа), уголок ⤡ — растянуть, клик по названию — перейти к терминалу. Работает поверх других окон и не забирает фокус."
          event="notify_on_finish_toggled"
        />
        {cards && (
          <>
            <SettingToggle
              indent
              name="notifyDnd"
              label="Не беспокоить"
              hintText="Карточки в углу не показываются (во время презентации, записи экрана, игры). Звук, колокольчик и «Ждут вас» остаются."
            />
            <SettingToggle
              indent
              name="notifyStickyUntilReply"
              label="Не скрывать, пока не отвечу"
              hintText="Карточка висит, пока не ответите из неё или не закроете крестиком — задача не потеряется, даже если отойдёте."
              event="notify_sticky_toggled"
            />
          </>
        )}
      </Group>
      <Group title="Когда вернулись в приложение">
        <SettingToggle
          name="returnScreen"
          label="Экран возвращения"
          hintText="Отвлеклись и вернулись — поверх окна появляется карта: какие воркспейсы открыты, кто из агентов ждёт ответа, кто закончил без вас (с текстом ответа), кто ещё работает. Любая клавиша закрывает, клик по строке ведёт к панели. Вручную — хоткей «Где я остановился» (по умолчанию Ctrl+Alt+I) или палитра."
          event="return_screen_toggled"
        />
        {returnScreen && (
          <SettingNumber
            name="returnAfterMin"
            label="Показывать после отсутствия, мин"
            hintText="Короткие переключения в другое окно за уход не считаются (1–240)."
            min={1}
            max={240}
          />
        )}
      </Group>
      <SoundGroup />
    </>
  )
}

const DEFAULT_SOUND = 'ding'

function SoundGroup() {
  const { soundId, soundVolume } = useSettingsStore(({ settings }) => settings)
  const { update } = useSettingsStore.getState()
  const [picking, setPicking] = useState(false)
  const { value: own = [] } = useOwnSounds()
  const options: Option[] = [
    // Chosen in the library, and no name that a user would know.
    ...(soundId === SOUND_OFF ? [{ value: SOUND_OFF, label: 'Без звука' }] : []),
    ...BUILTIN_SOUNDS.map(({ id, name }) => ({ value: id, label: name })),
    ...own.map(({ id, name }) => ({ value: CUSTOM_SOUND + id, label: `${name} (свой)` })),
  ]
  const lost = soundId.startsWith(CUSTOM_SOUND) && !options.some(({ value }) => value === soundId)

  function choose(next: string) {
    update({ soundId: next })
    playSound(next, soundVolume)
  }

  return (
    <Group title="Звук">
      <Row>
        <Picker
          value={soundId}
          options={lost ? [{ value: soundId, label: 'свой звук' }, ...options] : options}
          label="Звук по умолчанию"
          onChange={choose}
        />
        <IconButton icon="sound" label="Прослушать" onClick={playCurrent} />
      </Row>
      <Hint>Звук по умолчанию для всех терминалов.</Hint>
      <Slider
        label={`Громкость — ${Math.round(soundVolume * 100)}%`}
        min={0}
        max={100}
        value={Math.round(soundVolume * 100)}
        onChange={(position) => update({ soundVolume: position / 100 })}
        onRelease={playCurrent}
      />
      <Button icon="bell" onClick={() => setPicking(true)}>
        Библиотека звуков и свои файлы…
      </Button>
      {picking && (
        <SoundPicker
          target="Звук по умолчанию (все терминалы)"
          value={soundId}
          noInherit
          onChange={(choice) => update({ soundId: choice ?? DEFAULT_SOUND })}
          onClose={() => setPicking(false)}
        />
      )}
    </Group>
  )
}
