import { showFault } from './tooltip.ts'

type Field = HTMLInputElement | HTMLTextAreaElement | HTMLSelectElement

function faultOf({ validity, type }: Field): string {
  if (validity.valueMissing) return type === 'checkbox' ? 'Поставьте здесь галочку' : 'Заполните это поле'
  if (validity.typeMismatch)
    return type === 'email' ? 'Введите адрес почты целиком' : 'Введите адрес целиком, с https://'
  if (validity.tooShort) return 'Слишком коротко'
  return 'Проверьте это значение'
}

/** The browser would name the faults of a form in its own language, of which it often has only English. */
export function explainInvalidFields(): () => void {
  let explained = false
  function explain(event: Event) {
    event.preventDefault()
    // The browser tells of all fields at once; the first is the one to begin with.
    if (explained) return
    explained = true
    setTimeout(() => {
      explained = false
    })
    const field = event.target as Field
    field.focus()
    showFault(field, faultOf(field))
  }
  addEventListener('invalid', explain, true)
  return () => removeEventListener('invalid', explain, true)
}
