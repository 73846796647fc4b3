import { Group, Hint, type Option } from '#pages/kit/ui'
import {
  AGENT_ACCESS_OPTIONS,
  LAUNCH_EFFORT_OPTIONS,
  SettingNumber,
  SettingPicker,
  SettingText,
  SettingToggle,
  useSettingsStore,
} from '#pages/model/settings'
import { accountsFor, useNetSnapshot } from '#pages/programs/network'
import type { AppSettings } from '#shared/programs/settings'
import { ClaudeConfigGroup } from './terminal/claude-config.tsx'

const LIMIT_OPTIONS: readonly Option<AppSettings['limitFallbackMode']>[] = [
  { value: 'ask', label: 'Спрашивать' },
  { value: 'auto', label: 'Продолжать само (отсчёт 15 с)' },
  { value: 'off', label: 'Не предлагать' },
]

export const AgentsPage = () => (
  <>
    <Group title="Агенты-напарники (режим Agent)">
      <SettingPicker
        name="agentsDefaultAccess"
        label="Доступ по умолчанию"
        hintText="С какими правами стартует новый агент. С «Правками» Codex и команды в своих папках выполняет без вопросов. У каждого агента доступ можно поменять в его настройках; в самом чате — чипом «Права»."
        options={AGENT_ACCESS_OPTIONS}
        event={['agents_default_access_changed', 'mode']}
      />
      <SettingToggle
        name="agentsWriteSkills"
        label="Агенты пишут скиллы"
        hintText="Когда процедура стоит того, чтобы её запомнить, агент сохраняет её файлом SKILL.md в своей домашней папке и читает при следующем чате. Выключено — только читает готовые."
        event="agents_write_skills_toggled"
      />
    </Group>
    <Group title="Команды запуска">
      <SettingText
        name="claudeCmd"
        label="Команда Claude"
        hintText="Команда, запускающая агента Claude в терминале панели."
        placeholder="claude"
      />
      <SettingPicker
        name="claudeEffort"
        label="Effort для запуска Claude"
        hintText="С каким усилием стартует claude в панели (флаг --effort, только на его старте). Переключение в самом claude приоритетнее."
        options={LAUNCH_EFFORT_OPTIONS}
        event={['claude_launch_effort_changed', 'effort']}
      />
      <SettingText
        name="codexCmd"
        label="Команда Codex"
        hintText="Команда, запускающая агента Codex в терминале панели."
        placeholder="codex"
      />
    </Group>
    <PaneBehaviour />
    <UsageLimits />
    <ClaudeConfigGroup />
  </>
)

function PaneBehaviour() {
  const sleepless = useSettingsStore(({ settings }) => !settings.agentStatusHooks && settings.paneSleepMin > 0)
  return (
    <Group title="Поведение панелей">
      <SettingToggle
        name="autoNameTerminal"
        label="Авто-имена терминалов"
        hintText="Агент может сам давать своей панели осмысленное название по контексту задачи."
        event="auto_name_terminal_toggled"
      />
      <SettingToggle
        name="agentStatusHooks"
        label="Статусы агентов (хуки Claude Code)"
        hintText="Точка у панели: работает / ждёт ответа / закончил. Ставит хуки в ~/.claude/settings.json (снимаются этой же галочкой)."
        event="agent_status_hooks_toggled"
      />
      <SettingToggle
        name="autoContinueOnNetError"
        label="Продолжать после обрыва связи"
        hintText="Ответ Claude оборвался из-за сети - панель сама напишет «Продолжай», когда связь вернётся. Нужны статусы агентов (хуки)."
        event="auto_continue_net_toggled"
      />
      <SettingToggle
        name="ptyDaemon"
        label="Терминалы переживают сбой приложения (pty-демон)"
        hintText="Процессы живут в отдельном демоне: краш YeltoCode не убивает агентов, если открыть его снова в течение минуты. При обычном выходе процессы закрываются, история панелей сохраняется. Применяется после перезапуска приложения."
        event="pty_daemon_toggled"
      />
      <SettingNumber
        name="paneSleepMin"
        label="Усыплять простаивающие панели через, мин"
        hintText="Панель Claude, которая закончила ход и в которую столько минут ничего не писали, выгружается из памяти (0,5–0,8 ГБ каждая). Напишете в неё или дадите задачу - беседа продолжится с того же места. Работающие панели и панели с фоновыми процессами не трогаются. 0 - не усыплять."
        min={0}
        max={1440}
      />
      {sleepless && (
        <Hint>Нужны статусы агентов (хуки): без них не видно, что панель простаивает, и она не засыпает.</Hint>
      )}
      <SettingToggle
        name="paneSleepVisible"
        label="Усыплять и панели на экране"
        hintText="Уснувшая панель остаётся на месте с историей и не просыпается от того, что попала на экран: будит её только ваша отправка: напишите и нажмите Enter — панель проснётся и получит запрос. Так на экране помещаются десятки панелей без нехватки памяти."
      />
    </Group>
  )
}

function UsageLimits() {
  const { limitFallbackMode, agentStatusHooks } = useSettingsStore(({ settings }) => settings)
  const auto = limitFallbackMode === 'auto'
  const hasAddedClaude = accountsFor(useNetSnapshot(), 'claude').some(({ builtin }) => !builtin)
  return (
    <Group title="Когда кончился лимит">
      <SettingPicker
        name="limitFallbackMode"
        label="Продолжение задачи"
        hintText="Порядок: другой аккаунт того же CLI, затем другой CLI. Платное (API-ключ, кредиты) — только по вашему клику."
        options={LIMIT_OPTIONS}
      >
        {auto && agentStatusHooks === false && (
          <Hint>
            Для Claude нужны статусы агентов (хуки): без них лимит виден только по экрану, и авторежим не включается.
          </Hint>
        )}
        {auto && hasAddedClaude && (
          <Hint>
            В добавленный аккаунт Claude беседа сама не перейдёт: сколько в нём осталось, Anthropic не сообщает. Там
            нужен ваш клик.
          </Hint>
        )}
      </SettingPicker>
      <SettingNumber
        name="limitWaitThresholdMin"
        label="Ждать сброса, если до него меньше, мин"
        hintText="Тогда задача продолжится в том же CLI, без переноса."
        min={0}
        max={600}
      />
      <SettingToggle
        name="limitAutoResume"
        label="Продолжать после сброса лимита"
        hintText="Если до сброса недолго или продолжить негде, панель сама напишет «Продолжай» после сброса. Переживает перезапуск приложения. Claude Code умеет продолжать и сам, даже если здесь выключено: это отменяет Esc в его панели."
        disabled={limitFallbackMode === 'off'}
      />
    </Group>
  )
}
