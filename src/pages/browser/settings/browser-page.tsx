import { knows } from '#pages/kit/system'
import { Button, Field, Group, Hint, Row } from '#pages/kit/ui'
import { hasCommunity, useCommunity } from '#pages/model/community'
import type { SettingsPageProps } from '#pages/model/parts'
import { SEARCH_OPTIONS, SettingPicker, SettingText, SettingToggle, useSettingsStore } from '#pages/model/settings'
import { DEFAULT_HOMEPAGE } from '#shared/browser'
import { BrowserPasswords } from '../logins/index.ts'
import { useBrowserProfiles } from '../profiles.tsx'
import { LocalSites } from './local-sites.tsx'
import { ProfileList } from './profile-list.tsx'

const LINKS_NOW = {
  internal: 'Сейчас: открываются здесь, во встроенном браузере.',
  external: 'Сейчас: открываются в системном браузере.',
}

/** The main process connects or hangs up as soon as the setting is saved. */
function CommunityToggle() {
  const server = useCommunity(({ status }) => status.server)
  if (!hasCommunity()) return null
  const name = server && URL.canParse(server) ? ` ${new URL(server).hostname}` : ''
  return (
    <SettingToggle
      name="community"
      label="Чат, комнаты и игры с людьми"
      hintText={`Соединение с сервером сообщества${name}. Наружу уходят только ваши сообщения и карточки без кода и путей; секреты в тексте замазываются до отправки. Выключите — соединения не будет вовсе, игры с ботом и своим ИИ останутся.`}
    />
  )
}

export function BrowserPage({ onSection }: SettingsPageProps) {
  const profiles = useBrowserProfiles()
  const linkTarget = useSettingsStore(({ settings }) => settings.linkTarget)
  return (
    <>
      <Group title="Профили">
        {knows('browserProfilesList') ? (
          <>
            <Hint>
              Профиль — это отдельный набор логинов и куки (как разные люди в Chrome). У каждого проекта может быть
              свой: тогда два воркспейса одновременно работают в разных аккаунтах и не мешают друг другу.
            </Hint>
            <ProfileList />
          </>
        ) : (
          <Hint>
            Встроенный браузер появится после перезапуска приложения — эта сборка ещё не умеет его показывать.
          </Hint>
        )}
      </Group>
      <Group title="Страницы и поиск">
        <SettingText
          name="browserHomepage"
          label="Стартовая страница"
          hintText="Открывается в новой вкладке браузер-панели."
          placeholder={DEFAULT_HOMEPAGE}
        />
        <SettingPicker
          name="browserSearchUrl"
          label="Поиск из адресной строки"
          hintText="Если в строке не адрес, а слова — запрос уйдёт сюда."
          options={SEARCH_OPTIONS}
        />
        <Field label="Ссылки из чатов с агентами" hintText={LINKS_NOW[linkTarget]}>
          <Row>
            <Button onClick={() => onSection('terminal')}>Изменить в разделе «Терминал»</Button>
          </Row>
        </Field>
      </Group>
      <Group title="Пароли и логины">
        <BrowserPasswords profiles={profiles} />
        <SettingToggle
          name="browserSavePasswords"
          label="Предлагать сохранять пароли"
          hintText="Ввели логин и пароль в браузер-панели — приложение спросит, сохранить ли их (как Chrome). Уже сохранённые входы работают в любом случае."
          event="browser_save_passwords_toggled"
        />
        <SettingToggle
          name="browserAgentLogin"
          label="Разрешить агенту входить сохранённым паролем"
          hintText="Агент получает инструмент browser_login: он подставляет пароль прямо в поле страницы и НЕ видит его сам. Выключено — на любой форме входа агент зовёт вас."
          event="browser_agent_login_toggled"
        />
      </Group>
      <Group title="Права">
        <SettingToggle
          name="browserMcp"
          label="Дать агентам Claude, Codex и OpenCode управлять браузером"
          hintText="При запуске Claude, Codex и OpenCode подключается MCP-сервер «yelto-browser» в их воркспейсе: агент открывает страницы, читает их и заполняет формы. Сохранённый вход — по разрешению выше; капча и 2FA — с вашей помощью. Для уже работающего агента потребуется перезапуск терминала."
          event="browser_mcp_toggled"
        />
        <SettingToggle
          name="hostingMcp"
          label="Дать агентам Claude, Codex и OpenCode работать с хостингом"
          hintText="Агент сам публикует проекты на ваши серверы, подключает базы, смотрит журналы и выполняет команды на сервере. Заказ сервера и удаление с данными вы подтверждаете в окне приложения. Для уже работающего агента потребуется перезапуск терминала."
          event="hosting_mcp_toggled"
        />
        <SettingToggle
          name="phoneMcp"
          label="Дать агентам Claude, Codex и OpenCode управлять телефоном"
          hintText="Инструменты phone_* появляются у агентов после первого подключения телефона в панели «Телефон»: агент читает экран текстом, нажимает, печатает и открывает приложения. Пароли, оплату и подтверждения входа он передаёт вам. Для уже работающего агента потребуется перезапуск терминала."
          event="phone_mcp_toggled"
        />
        <CommunityToggle />
        <SettingToggle
          name="browserAllowDownloads"
          label="Разрешить скачивание файлов"
          hintText="Выключено по умолчанию: по сети в браузер-панели ходит и агент, а складывать файлы на диск без вашего ведома он не должен."
          event="browser_downloads_toggled"
        />
        <SettingToggle
          name="browserAutoReveal"
          label="Разрешать агенту работать с браузером в фоне"
          hintText="Когда воркспейс с браузер-панелью закрыт, агент открывает её в невидимом окне и продолжает клики, ввод и снимки, НЕ переключая вас на неё. Выключено — агент честно откажет и попросит открыть воркспейс вас. Просьба о помощи (логин, капча, 2FA) переводит вас к панели, если вы в этот момент не печатаете."
          event="browser_auto_reveal_toggled"
        />
        <LocalSites />
      </Group>
    </>
  )
}
