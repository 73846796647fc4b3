// Each function runs in the helper page and refers to nothing outside itself. Images travel as PNG in base64.

export const readText = () => navigator.clipboard.readText()

export function writeText(text: string, html = ''): Promise<void> {
  if (!html) return navigator.clipboard.writeText(text)
  const [plain, formatted] = [new Blob([text], { type: 'text/plain' }), new Blob([html], { type: 'text/html' })]
  return navigator.clipboard.write([new ClipboardItem({ 'text/plain': plain, 'text/html': formatted })])
}

export async function readHtml(): Promise<string> {
  for (const item of await navigator.clipboard.read())
    if (item.types.includes('text/html')) return (await item.getType('text/html')).text()
  return ''
}

export async function readImage(): Promise<string | undefined> {
  for (const item of await navigator.clipboard.read()) {
    if (!item.types.includes('image/png')) continue
    const reader = new FileReader()
    reader.readAsDataURL(await item.getType('image/png'))
    await new Promise((done) => {
      reader.onload = done
    })
    return String(reader.result).split(',')[1]
  }
}

export function writeImage(base64: string, text: string): Promise<void> {
  const bytes = Uint8Array.from(atob(base64), (character) => character.charCodeAt(0))
  const forms: Record<string, Blob> = { 'image/png': new Blob([bytes], { type: 'image/png' }) }
  if (text) forms['text/plain'] = new Blob([text], { type: 'text/plain' })
  return navigator.clipboard.write([new ClipboardItem(forms)])
}
