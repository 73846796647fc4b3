import { useState } from 'react'
import { Icon, type IconName } from '#pages/kit/icons'
import { arrowKeys, Button, TextInput } from '#pages/kit/ui'
import type { BoxView } from '#shared/window/dialogs'
import { close } from './calls.ts'

const SIGNS: Record<BoxView['type'], IconName> = {
  info: 'info',
  question: 'question',
  warning: 'alert',
  error: 'alert',
}

export function Box({ view, answerable }: { view: BoxView; answerable: boolean }) {
  const { type, message, detail, buttons, defaultButton, careful } = view
  const [text, setText] = useState(view.input)
  const choose = (button: number) => close({ button, text })
  // The main button stands last, as in all our views.
  const order = [...buttons.keys()].sort((a, b) => Number(a === defaultButton) - Number(b === defaultButton))
  return (
    <div className="box" role="alertdialog" aria-label={message} data-type={type} onKeyDown={arrowKeys({ grid: true })}>
      <Icon name={SIGNS[type]} size={24} stroke={1.25} />
      <div className="box-text">
        <h1>{message}</h1>
        {detail && <p>{detail}</p>}
        {text !== undefined && (
          <TextInput
            autoFocus
            label={message}
            value={text}
            onChange={setText}
            onEnter={() => choose(defaultButton)}
            onFocus={({ target }) => target.select()}
          />
        )}
      </div>
      <footer>
        {order.map((button) => (
          <Button
            key={button}
            kind={button === defaultButton ? 'primary' : 'plain'}
            autoFocus={button === defaultButton && text === undefined && !careful}
            disabled={!answerable}
            onClick={() => choose(button)}
          >
            {buttons[button]}
          </Button>
        ))}
      </footer>
    </div>
  )
}
