export { LoginMenu } from './login-menu.tsx'
export { BrowserPasswords } from './passwords.tsx'
export { SavePrompt } from './save-prompt.tsx'
