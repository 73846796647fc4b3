import { Icon } from '#pages/kit/icons'
import { Button, Notice, Progress } from '#pages/kit/ui'
import type { PhoneDevice, PhoneOs, PhoneState } from '#shared/phone'

interface SetupProps extends Pick<PhoneState, 'notes' | 'lost' | 'download'> {
  dev: PhoneDevice | undefined
  /** A connect or a switch to wireless use runs. */
  busy: boolean
  onConnect(): void
  onHelp(os: PhoneOs): void
  onPair(): void
}

const Notes = ({ notes }: { notes: readonly string[] }) =>
  notes.length > 0 && (
    <ul className="phone-notes">
      {notes.map((note) => (
        <li key={note}>{note}</li>
      ))}
    </ul>
  )

const KINDS: readonly { os: PhoneOs; name: string; how: string }[] = [
  { os: 'ios', name: 'iPhone', how: 'Кабель → «Доверять». Дальше можно без провода: Wi-Fi или Bluetooth' },
  { os: 'android', name: 'Android', how: '«Отладка по USB» и кабель — или код беспроводной отладки' },
]

const NoPhone = ({ notes, lost = [], download, onHelp, onPair }: SetupProps) => (
  <>
    {lost.map((name) => (
      <Notice key={name} kind="warn">
        «{name}»: связь пропала. Проверьте кабель или Wi-Fi — телефон подключится сам
      </Notice>
    ))}
    {lost.length === 0 && <Icon name="phone" size={32} stroke={1} />}
    <h2>Подключите телефон</h2>
    <p>Агенты будут сами нажимать, печатать и листать, а вы — управлять мышью прямо отсюда.</p>
    <div className="phone-kinds">
      {KINDS.map(({ os, name, how }) => (
        <button key={os} type="button" onClick={() => onHelp(os)}>
          <b>{name}</b>
          <span>{how}</span>
        </button>
      ))}
    </div>
    {download && (
      <Progress>
        Скачиваю {download.tool}… {download.pct >= 0 && `${download.pct}%`}
      </Progress>
    )}
    <Notes notes={notes} />
    <Button kind="link" onClick={onPair}>
      Android без провода — ввести код сопряжения
    </Button>
  </>
)

const SYSTEM = { ios: 'iOS', android: 'Android' }
/** What a look for the other kind of phone had to say is no help with this one. */
const OF_OTHERS = { ios: /Android/, android: /iPhone/ }

function OnePhone({ dev, notes, busy, onConnect, onHelp }: SetupProps & { dev: PhoneDevice }) {
  const { name, model, os, osVersion, state, stage, step, error } = dev
  return (
    <>
      <h2>{name}</h2>
      <p>{[model, osVersion && `${SYSTEM[os]} ${osVersion}`].filter(Boolean).join(' · ')}</p>
      {state === 'connecting' && <Progress>{stage || 'подключаю…'}</Progress>}
      {step && <Notice kind="warn">{step}</Notice>}
      {error && <Notice kind="fail">{error}</Notice>}
      {state !== 'connecting' && (
        <Button kind="primary" size="large" disabled={busy} onClick={onConnect}>
          {state === 'off' ? 'Подключить' : 'Повторить'}
        </Button>
      )}
      {step && /WebDriverAgent|Sideloadly/.test(step) && (
        <Button kind="link" onClick={() => onHelp('ios')}>
          Как установить WebDriverAgent
        </Button>
      )}
      <Notes notes={notes.filter((note) => !OF_OTHERS[os].test(note))} />
    </>
  )
}

/** In the place of the screen, until there is one. */
export const Setup = (props: SetupProps) => (
  <div className="ui-state phone-setup">
    {props.dev ? <OnePhone {...props} dev={props.dev} /> : <NoPhone {...props} />}
  </div>
)
