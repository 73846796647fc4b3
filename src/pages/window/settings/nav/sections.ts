import type { IconName } from '#pages/kit/icons'
import type { SettingsSectionId } from '#pages/model/modes'
import { searchable } from '#shared/base'

export interface SettingsSection {
  id: SettingsSectionId
  icon: IconName
  label: string
  subtitle: string
  /** For the search only. */
  keywords: string
}

/** The sections of the settings, in the order of the list. */
export const NAV: readonly SettingsSection[] = [
  {
    id: 'account',
    icon: 'user',
    label: 'Аккаунт',
    subtitle: 'Вход в онлайн-аккаунт YeltoCode и данные профиля.',
    keywords: 'вход логин email выйти профиль',
  },
  {
    id: 'appearance',
    icon: 'image',
    label: 'Персонализация',
    subtitle: 'Тема, фон рабочей области и стартовый экран.',
    keywords:
      'тема фон картинка затемнение размытие прозрачность дашборд запуск оформление цвет панель быстрого доступа кнопки шапка theme',
  },
  {
    id: 'terminal',
    icon: 'prompt',
    label: 'Терминал',
    subtitle: 'Шрифт, история прокрутки, рендерер и shell.',
    keywords:
      'шрифт размер скроллбек история прокрутка рендерер webgl canvas dom shell оболочка ссылки пути документы font',
  },
  {
    id: 'agents',
    icon: 'sparkle',
    label: 'Агенты',
    subtitle: 'Доступ агентов-напарников, команды запуска, статусы и конфиг Claude Code.',
    keywords:
      'claude codex effort модель права permission хуки статусы pty демон доступ скиллы напарники лимит сброс перенос',
  },
  {
    id: 'yelt',
    icon: 'compass',
    label: 'YeltoAgent',
    subtitle: 'YeltoAgent: чем он думает, что ему позволено и где заводит новые проекты.',
    keywords:
      'YeltoAgent йелт агент командир движок claude code codex модель воркспейс экран план голос озвучка gemini ключ google tts папка проектов',
  },
  {
    id: 'network',
    icon: 'shield',
    label: 'Прокси и аккаунты',
    subtitle: 'Прокси между агентами и провайдером, аккаунты AI и защита от прямых запросов.',
    keywords:
      'прокси proxy vpn vless vmess trojan shadowsocks hysteria tuic anytls socks туннель sing-box аккаунт claude codex защита kill switch ip',
  },
  {
    id: 'router',
    icon: 'route',
    label: 'Yelto Router',
    subtitle: 'ИИ без подписки: баланс в рублях, модель для Claude Code и OpenCode.',
    keywords: 'роутер router баланс пополнить рубли без подписки модели haiku opencode api шлюз ai gateway',
  },
  {
    id: 'limits',
    icon: 'usage',
    label: 'Лимиты',
    subtitle: 'Какие шкалы остатка показывать в шапке.',
    keywords: 'лимиты шкалы usage квота сессия неделя проценты claude codex графы',
  },
  {
    id: 'browser',
    icon: 'browser',
    label: 'Браузер',
    subtitle: 'Профили, стартовая страница и права агента.',
    keywords: 'браузер профиль куки логин пароль поиск поисковик стартовая страница скачивание mcp browser',
  },
  {
    id: 'notifications',
    icon: 'bell',
    label: 'Уведомления',
    subtitle: 'Системные уведомления, звук и карточка, когда агент ждёт или закончил.',
    keywords:
      'звук громкость уведомление карточка ding оповещение системное windows экран возвращения отошёл вернулся sound',
  },
  {
    id: 'voice',
    icon: 'mic',
    label: 'Голос',
    subtitle: 'Микрофон, язык и чувствительность распознавания.',
    keywords: 'голос микрофон диктовка распознавание stt язык vad эконом',
  },
  {
    id: 'hotkeys',
    icon: 'keyboard',
    label: 'Хоткеи',
    subtitle: 'Комбинации клавиш для действий приложения — любую можно переназначить.',
    keywords:
      'хоткеи горячие клавиши комбинации шорткаты сочетания клавиатура ctrl alt переназначить голос зажать push to talk скриншот',
  },
  {
    id: 'plugins',
    icon: 'plugin',
    label: 'Расширения агентов',
    subtitle: 'MCP-серверы, плагины и скиллы агентов.',
    keywords: 'mcp плагины скиллы библиотека расширения',
  },
  {
    id: 'extensions',
    icon: 'plugin',
    label: 'Расширения приложения',
    subtitle: 'Необязательные сервисы и собственные плагины YeltoCode.',
    keywords: 'плагины сервисы vds vpn ai gateway расширения приложения sdk',
  },
  {
    id: 'privacy',
    icon: 'lock',
    label: 'Приватность',
    subtitle: 'Что приложение отправляет о себе.',
    keywords: 'телеметрия приватность данные',
  },
  {
    id: 'about',
    icon: 'info',
    label: 'О программе',
    subtitle: 'Версия приложения и внешние инструменты.',
    keywords: 'версия обновление git node claude codex зависимости знакомство онбординг сайт',
  },
]

/** A word without its ending still has to tell something. */
const MIN_STEM = 4

/** Russian words change their endings: one that isn't found is looked for without its last letter, then two. */
const matches = (haystack: string, word: string): boolean =>
  haystack.includes(word) ||
  [-1, -2].some((end) => word.length + end >= MIN_STEM && haystack.includes(word.slice(0, end)))

export function filterNav(query: string): readonly SettingsSection[] {
  const words = searchable(query).split(/\s+/).filter(Boolean)
  return NAV.filter(({ label, subtitle, keywords }) => {
    const haystack = searchable(`${label} ${subtitle} ${keywords}`)
    return words.every((word) => matches(haystack, word))
  })
}
