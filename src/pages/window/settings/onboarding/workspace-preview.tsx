import { Icon } from '#pages/kit/icons'
import './workspace-preview.css'

const CODE_LINES = ['72%', '54%', '63%', '38%']
const WAVE = Array.from({ length: 13 }, (_, bar) => 5 + ((7 * bar) % 15))

/** A small picture of work in progress. */
export const WorkspacePreview = () => (
  <div className="onboarding-preview" aria-hidden="true">
    <div className="demo-title">
      <i />
      <i />
      <i />
      <span>Мой следующий проект</span>
      <Icon name="layout" size={12} />
    </div>
    <div className="demo-terminal">
      <p>
        <Icon name="claude" size={12} /> Claude <em>работает</em>
      </p>
      <p>❯ Создай сайт для моей идеи</p>
      <p>
        Собираю главную страницу <b>▍</b>
      </p>
      {CODE_LINES.map((width) => (
        <span key={width} style={{ width }} />
      ))}
      <p className="demo-done">
        <Icon name="check" size={12} /> Компоненты готовы
      </p>
    </div>
    <div className="demo-browser">
      <p>
        <Icon name="browser" size={12} /> Предпросмотр
      </p>
      <div className="demo-site">
        <small>Обзор · Проект · Контакты</small>
        <i />
        <strong>
          Из идеи.
          <br />В реальность.
        </strong>
        <span>Начать проект ↗</span>
      </div>
    </div>
    <div className="demo-voice">
      <Icon name="mic" size={12} />
      <span>«А теперь добавь немного магии»</span>
      <span className="demo-wave">
        {WAVE.map((height, bar) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: the wave stands still
          <i key={bar} style={{ height }} />
        ))}
      </span>
    </div>
  </div>
)
