import type { IconName } from '#pages/kit/icons'
import { Badge, IconButton, MenuButton, type MenuItem, Picker, tip } from '#pages/kit/ui'
import type { PhoneDevice, PhoneKey } from '#shared/phone'

const KEYS: readonly { icon: IconName; key: PhoneKey; label: string; hint?: string }[] = [
  { icon: 'arrow-left', key: 'back', label: 'Назад', hint: 'правая кнопка мыши, Esc' },
  { icon: 'circle', key: 'home', label: 'Домой', hint: 'средняя кнопка мыши' },
  { icon: 'square', key: 'recents', label: 'Открытые приложения' },
  { icon: 'minus', key: 'volume_down', label: 'Тише' },
  { icon: 'plus', key: 'volume_up', label: 'Громче' },
  { icon: 'power', key: 'power', label: 'Блокировка / пробуждение экрана' },
]

const STATE_LABEL: Readonly<Record<PhoneDevice['state'], string>> = {
  off: 'не подключён',
  connecting: 'подключаю…',
  ready: 'на связи',
  human: 'нужно действие',
  error: 'ошибка',
}
const TONE = { ready: 'run', human: 'warn', error: 'fail', off: undefined, connecting: undefined } as const

function linkLabel({ via, links }: PhoneDevice): string {
  if (via) return via === 'usb' ? 'кабель' : 'без провода'
  if (links.length === 0) return ''
  return links.includes('usb') ? 'кабель' : 'сеть'
}

const stateLabel = (phone: PhoneDevice): string =>
  [STATE_LABEL[phone.state], phone.state === 'ready' && linkLabel(phone)].filter(Boolean).join(' · ')

interface ToolbarProps {
  phone: PhoneDevice | undefined
  phones: readonly PhoneDevice[]
  onChoose(id: string): void
  onKey(key: PhoneKey): void
  onScreenshot(): void
  menu(): readonly MenuItem[]
}

interface PhoneNameProps extends Pick<ToolbarProps, 'phones' | 'onChoose'> {
  phone: PhoneDevice
}

function PhoneName({ phone, phones, onChoose }: PhoneNameProps) {
  if (phones.length < 2) {
    const about = [phone.model, phone.osVersion].filter(Boolean).join(' · ')
    return (
      <span className="phone-name" {...(about && tip(about))}>
        {phone.name}
      </span>
    )
  }
  const options = phones.map(({ id, os, name }) => ({ value: id, label: os === 'android' ? `🤖 ${name}` : name }))
  return <Picker label="Какой телефон показывать" value={phone.id} options={options} onChange={onChoose} />
}

export function Toolbar({ phone, phones, onChoose, onKey, onScreenshot, menu }: ToolbarProps) {
  return (
    <header className="phone-bar">
      {phone && <PhoneName phone={phone} phones={phones} onChoose={onChoose} />}
      {phone && <Badge tone={TONE[phone.state]}>{stateLabel(phone)}</Badge>}
      <div className="phone-keys">
        {phone?.state === 'ready' && (
          <>
            {KEYS.map(({ icon, key, label, hint }) => (
              <IconButton
                key={key}
                icon={icon}
                label={label}
                {...(hint && tip(`${label} (${hint})`))}
                onClick={() => onKey(key)}
              />
            ))}
            <IconButton
              icon="camera"
              label="Снимок экрана"
              {...tip('Снимок экрана в буфер обмена')}
              onClick={onScreenshot}
            />
          </>
        )}
        <MenuButton icon="more" label="Ещё" align="end" entries={menu} />
      </div>
    </header>
  )
}
