import { knows } from '#pages/kit/system'
import { Group, Hint, Notice, Picker, Toggle } from '#pages/kit/ui'
import { Balance } from './balance.tsx'
import { modelOption } from './money.ts'
import { type Router, useRouter } from './use-router.ts'
import './router.css'

/** A switch stands where the user put it while the change is being made. */
const shown = (on: boolean, changing: boolean): boolean => on !== changing

function ClaudeCode({ router: { view, setView, busy, run, noteOf } }: { router: Router }) {
  const { claudeDefault = false, signedIn = false, bridge } = view ?? {}
  const note = noteOf('claude')

  async function set(on: boolean) {
    const next = await yelto.routerSetClaudeDefault(on)
    if (next) setView(next)
    return on && !next?.claudeDefault ? next?.error || 'Не удалось включить Router для Claude Code.' : undefined
  }

  return (
    <Group title="Claude Code">
      <Toggle
        label="Claude Code без подписки через Yelto Router по умолчанию"
        hintText="Claude без своего аккаунта пойдёт через Router и будет платить с баланса везде: в новых панелях, чатах, задачах и рутинах, у YeltoAgent и в черновиках агентов. Аккаунт отдельной панели — кнопкой агента в её шапке. Открытые панели переключатся сами, когда закончат ответ."
        checked={shown(claudeDefault, busy === 'claude')}
        disabled={!view || busy !== undefined || (!signedIn && !claudeDefault)}
        onChange={(on) => run('claude', () => set(on))}
      />
      {note && <Notice kind="fail">{note}</Notice>}
      <Hint>
        {bridge?.running
          ? `Локальный мост для Claude Code работает: 127.0.0.1:${bridge.port}.`
          : 'Локальный мост для Claude Code не запущен — он поднимется при первом запуске панели.'}{' '}
        Codex через Yelto Router пока не работает.
      </Hint>
    </Group>
  )
}

function Model({ router: { view, setView, busy, run, noteOf } }: { router: Router }) {
  const { models = [], selectedModel = '', opencode } = view ?? {}
  const { maxOutput = 0 } = models.find(({ id }) => id === selectedModel) ?? {}
  const note = noteOf('model')

  async function choose(id: string) {
    const next = await yelto.routerSetModel(id)
    if (next) setView(next)
    return undefined
  }

  return (
    <Group title="Модель">
      <Picker
        label="Модель"
        value={selectedModel}
        options={models.map((model) => ({ value: model.id, label: modelOption(model) }))}
        disabled={!view || busy !== undefined}
        onChange={(id) => run('model', () => choose(id))}
      />
      <Hint>
        Работающие сейчас — вверху. Цена — за 1 млн токенов: ввод / вывод.
        {maxOutput > 0 && ` Ответ модели — до ${maxOutput.toLocaleString('ru-RU')} токенов.`}
        {opencode && ' Начатые беседы OpenCode останутся на прежней модели: её меняет команда /models в самой панели.'}
      </Hint>
      {note && <Notice kind="fail">{note}</Notice>}
    </Group>
  )
}

function OpenCode({ router: { view, setView, busy, run, noteOf } }: { router: Router }) {
  const note = noteOf('opencode')

  async function set(on: boolean) {
    const change = await yelto.routerSetOpencode(on)
    if (change) setView(change.view)
    return change?.note
  }

  return (
    <Group title="OpenCode">
      <Toggle
        label="Подключить к OpenCode"
        hintText="OpenCode в терминале получит провайдера yelto-router с этой моделью — ваш конфиг OpenCode остаётся как есть. Чаты OpenCode подключатся, если у них нет своего API. Открытые панели подключатся или отключатся сами, когда закончат ответ, но начатая беседа останется на своей модели, пока вы не смените её в панели командой /models."
        checked={shown(view?.opencode ?? false, busy === 'opencode')}
        disabled={!view || busy !== undefined}
        onChange={(on) => run('opencode', () => set(on))}
      />
      {note && <Hint>{note}</Hint>}
    </Group>
  )
}

/** The model router's section of the settings. */
export function RouterSettings() {
  const router = useRouter()
  if (!knows('routerView') || router.view?.available === false) {
    return (
      <Group title="Yelto Router">
        <Hint>
          {knows('routerView')
            ? 'Yelto Router не настроен: в этой сборке нет адреса его службы. Агенты работают со своими подписками и ключами.'
            : 'Обновите приложение YeltoCode: в этой сборке Yelto Router ещё нет.'}
        </Hint>
      </Group>
    )
  }
  return (
    <>
      <Balance router={router} />
      <ClaudeCode router={router} />
      <Model router={router} />
      <OpenCode router={router} />
    </>
  )
}
