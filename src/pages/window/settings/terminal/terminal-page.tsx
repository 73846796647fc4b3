import { inFileManagerLabel, isMacPlatform, modLabel, platformId } from '#pages/kit/system'
import { Field, Group, Hint, NumInput, type Option, Row, Toggle } from '#pages/kit/ui'
import {
  LINK_TARGET_OPTIONS,
  SettingNumber,
  SettingPicker,
  SettingText,
  SettingToggle,
  useSettingsStore,
} from '#pages/model/settings'
import type { AppSettings } from '#shared/programs/settings'

const RENDERERS: readonly Option<AppSettings['renderer']>[] = [
  { value: 'dom', label: 'DOM (совместимый)' },
  { value: 'canvas', label: 'Canvas (GPU, рекомендуется)' },
  { value: 'webgl', label: 'WebGL (GPU, максимум)' },
]

const UNLIMITED = 0
const DEFAULT_SCROLLBACK = 2000

export function TerminalPage() {
  const windows = platformId() === 'win32'
  return (
    <>
      <Group>
        <SettingNumber
          name="fontSize"
          label="Размер шрифта"
          hintText="Размер шрифта в терминалах, px (8–32)."
          min={8}
          max={32}
        />
        <Scrollback />
        <Hint>
          Меньшее число не стирает напечатанное в открытых терминалах: там оно подействует после перезапуска YeltoCode.
        </Hint>
        <SettingPicker
          name="renderer"
          label="Рендерер"
          hintText="canvas/webgl используют видеокарту и снижают нагрузку на CPU при тяжёлом выводе. dom — самый совместимый. Применяется сразу."
          options={RENDERERS}
          event={['renderer_changed', 'renderer']}
        />
        <SettingText
          name="shell"
          label="Shell"
          hintText="Интерактивная оболочка для терминалов. Пусто — та, что выбрана в системе."
          placeholder={`например, ${windows ? 'powershell.exe' : isMacPlatform() ? '/opt/homebrew/bin/fish' : '/usr/bin/fish'}`}
        />
      </Group>
      <Group title="Ссылки и файлы в выводе агента">
        <SettingPicker
          name="linkTarget"
          label="Ссылки открывать"
          hintText={`Любая ссылка из ответа агента кликабельна. ${modLabel()}+клик разово открывает её ДРУГИМ способом — ходить в настройки ради одной ссылки не нужно.`}
          options={LINK_TARGET_OPTIONS}
          event={['link_target_changed', 'target']}
        />
        <SettingToggle
          name="autoOpenAgentDocs"
          label="Автоматически открывать документы, которые отправляет агент"
          hintText="Агент в терминале дописал отчёт, смету или PDF и назвал его в ответе — файл откроется сам, обычной программой. Только что созданные (моложе 10 минут) и только документы: md, txt, pdf, doc, xls, ppt, csv, html. Код, архивы и программы не открываются никогда, один и тот же файл — один раз."
          event="auto_open_docs_toggled"
        />
        <SettingToggle
          name="autoShowAgentMedia"
          label="Показывать картинки и видео, которые прислал агент"
          hintText="Claude или Codex в терминале назвал в ответе картинку, видео или звук — файл сам открывается в панели «Медиа» рядом с агентом: просмотр с увеличением, плеер с перемоткой и скоростью. Клавиатуру панель не забирает, один и тот же файл повторно не всплывает, пока его не перезапишут."
          event="auto_show_media_toggled"
        />
        <Hint>
          Пути тоже кликабельны — и абсолютные, и относительные (
          <code>{windows ? 'docs\\отчёт.md' : 'docs/отчёт.md'}</code>
          ): клик показывает меню «открыть файл / открыть папку / показать {inFileManagerLabel()}». Относительный путь
          ищется от рабочей папки терминала, затем от домашней.
        </Hint>
      </Group>
    </>
  )
}

function Scrollback() {
  const lines = useSettingsStore(({ settings }) => settings.scrollback)
  const setLines = (scrollback: number) => useSettingsStore.getState().update({ scrollback })
  const unlimited = lines === UNLIMITED
  return (
    <Field
      label="История (строк)"
      hintText="Глубина прокрутки терминала, максимум 50 000. Цена: каждая панель держит историю дважды (окно и фон), около 1,7 КБ на строку при 140 колонках, то есть ~80 МБ на панель при 50 000 и изменение размера пересчитывает всю историю (50 000 строк — до 0,5 с). Для комфорта хватает 10 000. «Неограниченно» = 50 000. Применяется сразу."
    >
      <Row>
        <NumInput
          value={unlimited ? '' : lines}
          placeholder="∞"
          min={200}
          max={50_000}
          step={500}
          disabled={unlimited}
          label="История (строк)"
          onCommit={setLines}
        />
        <Toggle
          label="Неограниченно"
          checked={unlimited}
          onChange={(on) => setLines(on ? UNLIMITED : DEFAULT_SCROLLBACK)}
        />
      </Row>
    </Field>
  )
}
