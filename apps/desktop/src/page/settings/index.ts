export { SETTINGS_SCREENS } from './settings-screen.tsx';
