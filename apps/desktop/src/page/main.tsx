import { createRoot } from 'react-dom/client';
import { AccountScreen } from './shell/account-screen.tsx';
import { loadScreensAhead } from './shell/screens.tsx';

const root = document.getElementById('root');
if (!root) throw new Error('The page has no root element');
createRoot(root).render(<AccountScreen />);
void loadScreensAhead();

// Refuses files that are dropped elsewhere, because the browser would open them in place of the page.
window.addEventListener('dragover', (event) => {
  const { dataTransfer, defaultPrevented } = event;
  if (defaultPrevented || !dataTransfer?.types.includes('Files')) return;
  event.preventDefault();
  dataTransfer.dropEffect = 'none';
});
