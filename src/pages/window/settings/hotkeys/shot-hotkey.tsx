import { useState } from 'react'
import { fromAccelerator, type HotkeyAction, toAccelerator } from '#pages/kit/hotkeys'
import { isMacPlatform, knows } from '#pages/kit/system'
import { Button, Row } from '#pages/kit/ui'
import { useSettingsStore } from '#pages/model/settings'
import { HotkeyRow } from './hotkey-row.tsx'

const CHECK_MS = 6000

type State = 'unknown' | 'checking' | 'alive' | 'unheard' | 'busy' | 'ok' | 'unavailable'

const stateText = (state: State): string =>
  ({
    unknown: 'Система может отдать комбинацию другому скриншотеру — проверка это покажет.',
    checking: 'Нажмите комбинацию — жду до 6 секунд…',
    alive: 'Работает: нажатие дошло до приложения.',
    unheard:
      'Нажатие не дошло до приложения. Если вы нажимали, комбинацию перехватывает система или другая программа — выберите другую.',
    ok: 'Зарегистрирована в системе.',
    unavailable:
      'Этот рабочий стол не отдаёт программам глобальные клавиши (так бывает в Wayland). Назначьте клавишу в его настройках: команда запуска YeltoCode с ключом --shot.',
    busy: isMacPlatform()
      ? 'Сочетание занято системой или другим приложением; проверьте Системные настройки → Клавиатура → Сочетания клавиш и разрешение «Мониторинг ввода» для YeltoCode.'
      : 'Комбинацию перехватывает другая программа (LightShot, ShareX) — выберите другую.',
  })[state]

/** Asks the system for the shortcut; what it says about the only one is the answer. */
async function register(accelerator: string): Promise<State> {
  try {
    const answer = await yelto.shotHotkeys(accelerator ? [accelerator] : [])
    const [first] = answer ?? []
    if (!accelerator || !answer) return 'unknown'
    if (first?.unavailable) return 'unavailable'
    return first?.registered ? 'ok' : 'busy'
  } catch {
    return 'unknown'
  }
}

async function tryOut(accelerator: string): Promise<State> {
  try {
    const state = await register(accelerator)
    if (state === 'unavailable' || state === 'busy') return state
    return (await yelto.shotVerifyHotkey(accelerator, CHECK_MS)) ? 'alive' : 'unheard'
  } catch {
    return 'unknown'
  }
}

/** The global screenshot key: the system delivers it, also while the application is in the background. */
export function ShotHotkey({ action: { label, hint } }: { action: HotkeyAction }) {
  const accelerator = useSettingsStore(({ settings }) => settings.shotHotkey)
  const [state, setState] = useState<State>('unknown')

  async function change(combo: string) {
    const shotHotkey = toAccelerator(combo)
    useSettingsStore.getState().update({ shotHotkey })
    setState('unknown')
    setState(await register(shotHotkey))
  }

  async function check() {
    if (!accelerator || !knows('shotVerifyHotkey')) return
    setState('checking')
    setState(await tryOut(accelerator))
  }

  return (
    <>
      <HotkeyRow label={label} hint={hint} combo={fromAccelerator(accelerator)} onChange={change} keyboardOnly />
      <Row>
        <Button onClick={check}>Проверить</Button>
        <small className="ui-hint" role="status">
          {stateText(state)}
        </small>
      </Row>
    </>
  )
}
