import type { RawPick } from '../types.ts'
import type { AccessibleNames } from './names.in-page.ts'
import type { ComposedTree } from './tree.in-page.ts'

/** Describes an element that the human has pointed at. It must not refer to anything outside itself. */
export function picking(tree: ComposedTree, names: AccessibleNames) {
  const STYLES = ['display', 'position', 'color', 'background-color', 'font-size', 'font-weight', 'font-family']
  const MORE_STYLES = ['margin', 'padding', 'border', 'border-radius']
  const ANCESTORS = 6
  /** More is never shown, and an attribute may hold a whole picture. */
  const short = (text: string) => text.slice(0, 4000)

  const isUnique = (selector: string, element: Element) => {
    const root = element.getRootNode() as Document | ShadowRoot
    const found = root.querySelectorAll(selector)
    return found.length === 1 && found[0] === element
  }

  /** Short, and true also after the page has loaded anew. */
  function selectorOf(element: Element): string {
    const parts: string[] = []
    for (let each: Element | null = element; each; each = each.parentElement) {
      const tag = each.localName
      // A number in an id is often made anew with each visit.
      if (each.id && !/\d{3,}|^:/.test(each.id)) {
        parts.unshift(`#${CSS.escape(each.id)}`)
        if (isUnique(parts.join(' > '), element)) return parts.join(' > ')
        parts.shift()
      }
      const marked = ['data-testid', 'data-test', 'name', 'aria-label'].find((name) => each!.getAttribute(name))
      const mark = marked ? `${tag}[${marked}=${JSON.stringify(each.getAttribute(marked))}]` : tag
      const twins: Element[] = each.parentElement
        ? [...each.parentElement.children].filter((other) => other.localName === tag)
        : []
      const place = twins.length > 1 && !marked ? `:nth-of-type(${twins.indexOf(each) + 1})` : ''
      parts.unshift(mark + place)
      if (isUnique(parts.join(' > '), element)) return parts.join(' > ')
    }
    return parts.join(' > ')
  }

  function tell(element: Element): string {
    const classes = [...element.classList].slice(0, 3).map((name) => `.${name}`)
    return `${element.localName}${element.id && `#${element.id}`}${classes.join('')}`
  }

  /** Without what was typed into password fields: frameworks write that into the markup. */
  function markupOf(element: Element): string {
    const typed = 'input[type=password][value]'
    if (!element.querySelector(typed)) return element.outerHTML
    // In a document of its own the copy runs none of the page's scripts.
    const copy = document.implementation.createHTMLDocument().importNode(element, true)
    for (const field of copy.querySelectorAll(typed)) field.removeAttribute('value')
    return copy.outerHTML
  }

  return {
    describe(element: HTMLElement): Omit<RawPick, 'backendNodeId' | 'generation' | 'component' | 'source'> {
      const ancestors: string[] = []
      for (let each = tree.parentOf(element); each && ancestors.length < ANCESTORS; each = tree.parentOf(each))
        ancestors.push(tell(each))
      const style = getComputedStyle(element)
      const { x, y, width, height } = element.getBoundingClientRect()
      const role = names.roleOf(element)
      const { type, value } = element as HTMLInputElement
      return {
        tag: element.localName,
        role,
        name: names.nameOf(element, role),
        text: names.textOf(element),
        value: typeof value === 'string' ? short(value) : '',
        isPassword: type === 'password',
        selector: selectorOf(element),
        attrs: Object.fromEntries([...element.attributes].map(({ name, value: text }) => [name, short(text)])),
        ancestors,
        rect: { x, y, width, height },
        styles: Object.fromEntries([...STYLES, ...MORE_STYLES].map((name) => [name, style.getPropertyValue(name)])),
        html: short(markupOf(element)),
        url: location.href,
        title: document.title,
      }
    },
    /** 0 when there is none. */
    numberOf(selector: string): number {
      try {
        const element = document.querySelector(selector)
        return element ? tree.numberOf(element) : 0
      } catch {
        return 0 // no selector
      }
    },
  }
}

/**
 * Runs among the page's own scripts: the component and the file of an element, which frameworks note while a site is
 * being built.
 */
export function originOf(this: Element): { component?: string; source?: string } {
  const at = (file?: unknown, line?: unknown) =>
    typeof file === 'string' ? file + (line ? `:${line}` : '') : undefined
  for (let element: Element | null = this; element; element = element.parentElement) {
    const marked = element.getAttribute('data-source') ?? element.getAttribute('data-inspector-relative-path')
    // biome-ignore lint/suspicious/noExplicitAny: what frameworks note has no types
    const own = element as unknown as Record<string, any>
    const fiberKey = Object.keys(own).find((key) => key.startsWith('__reactFiber$'))
    for (let fiber = fiberKey && own[fiberKey]; fiber; fiber = fiber.return) {
      const { type, _debugSource: source } = fiber
      const component = typeof type === 'function' ? type.displayName || type.name : undefined
      if (component) return { component, source: marked ?? at(source?.fileName, source?.lineNumber) }
    }
    const vue = own.__vueParentComponent?.type ?? own.__vue__?.$options
    if (vue) return { component: vue.name ?? vue.__name, source: marked ?? at(vue.__file) }
    const svelte = own.__svelte_meta?.loc
    if (svelte) return { source: at(svelte.file, svelte.line) }
    if (marked) return { source: marked }
  }
  return {}
}

export type Picking = ReturnType<typeof picking>
