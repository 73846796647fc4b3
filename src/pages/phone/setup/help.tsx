import type { ReactNode } from 'react'
import { platformId } from '#pages/kit/system'
import { Button, Dialog } from '#pages/kit/ui'
import type { PhoneOs } from '#shared/phone'

const IPHONE: readonly ReactNode[] = [
  <>
    Windows: поставьте приложение <b>«Устройства Apple»</b> из Microsoft Store (или iTunes). На Mac ничего ставить не
    нужно.
  </>,
  'Подключите iPhone кабелем, разблокируйте и нажмите «Доверять этому компьютеру».',
  <>
    Один раз установите <b>WebDriverAgent</b> — через него компьютер нажимает на экран. Бесплатный способ — Sideloadly
    (sideloadly.io): перетащите в неё WebDriverAgent.ipa, выберите телефон, войдите со своим Apple ID и нажмите Start.
    Подпись бесплатного Apple ID живёт 7 дней — потом нажмите Start ещё раз.
  </>,
  <>
    На iPhone: Настройки → Основные → VPN и управление устройством → ваш Apple ID → «Доверять». Затем Настройки →
    Конфиденциальность и безопасность → <b>Режим разработчика</b> → Вкл (телефон перезагрузится).
  </>,
  'Нажмите «Подключить». При первом запуске после перезагрузки iPhone попросит код-пароль для «Enable UI Automation» — введите его на телефоне.',
  <>
    <b>Без провода:</b> «⋯ → Без провода». Дальше кабель не нужен, пока телефон в той же Wi-Fi сети. Через Bluetooth:
    включите на iPhone «Режим модема», подключите к нему компьютер по Bluetooth — адрес найдётся сам.
  </>,
]

const androidSteps = (): readonly ReactNode[] => [
  'Настройки → О телефоне → 7 раз нажмите «Номер сборки» — появится раздел «Для разработчиков».',
  <>
    Для разработчиков → включите <b>«Отладка по USB»</b>. На Xiaomi, Redmi и POCO — ещё «Отладка по USB (настройки
    безопасности)», на Oppo и Realme — «Отключить мониторинг разрешений», и перезагрузите телефон: иначе он не даст
    нажимать на экран.
  </>,
  'Подключите кабель и на телефоне нажмите «Разрешить» (отметьте «Всегда разрешать с этого компьютера»).',
  // Distributions bring the program themselves, and keep it up to date.
  platformId() === 'linux'
    ? 'Всё: экран появится здесь. Нужна программа adb: в Debian и Ubuntu это пакет adb.'
    : 'Всё: экран появится здесь, утилиты YeltoCode скачает сам (≈8 МБ).',
  <>
    <b>Без провода:</b> «⋯ → Без провода» (пока на кабеле) — дальше по Wi-Fi. Или без кабеля вовсе: Android 11+
    «Беспроводная отладка → Подключение по коду» и «⋯ → код сопряжения». Через Bluetooth: включите на телефоне
    «Bluetooth-модем» и подключите к нему компьютер.
  </>,
]

/** How to prepare a phone, step by step. */
export const Help = ({ os, onClose }: { os: PhoneOs; onClose(): void }) => (
  <Dialog
    title={os === 'ios' ? 'iPhone' : 'Android'}
    width={620}
    onClose={onClose}
    footer={
      <Button kind="primary" onClick={onClose}>
        Понятно
      </Button>
    }
  >
    <ol className="phone-steps">
      {(os === 'ios' ? IPHONE : androidSteps()).map((step, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: the steps never change
        <li key={index}>{step}</li>
      ))}
    </ol>
  </Dialog>
)
