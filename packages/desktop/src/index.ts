export { startBrowser, type BrowserHost, type BrowserOptions } from './browser/browser.ts';
export * from './ports/child.ts';
export type { Stop } from './common.ts';
export { DesktopError, type DesktopErrorCode } from './desktop-error.ts';
export { fileAnswer } from './origin/file-answer.ts';
export { claimInstance, startAgain, type Claim } from './system/instance.ts';
export { openKeychain, type Keychain } from './system/keychain.ts';
export { drawMenuBar, type ItemState, type Menu, type MenuBar, type MenuEntry } from './window/menubar.ts';
export { openOrigin, type Answer, type Ask, type Origin, type Scheme, type SchemeServer } from './origin/origin.ts';
export { pageScript } from './origin/page-script.ts';
export type { Box, Placement, Size } from './window/placement.ts';
export type { Trouble } from './window/loader.ts';
export type { AppWindow, EditCommand, WindowOptions } from './window/window.ts';
export type { Caller, Wire } from './window/wire.ts';
export {
  answerQuestions,
  askChoice,
  askPath,
  type Answerer,
  type ChoiceQuestion,
  type FileKinds,
  type PathQuestion,
} from './questions/questions.ts';
export { openFile, openOutside, revealFile, takeLinks } from './system/system.ts';
