import { createRoot } from 'react-dom/client';
import { ConfirmationProvider } from '../page/controls/index.ts';
import { Controls } from './controls.tsx';
import { LoginCards } from './login-cards.tsx';
import { Notebook } from './notebook.tsx';

const root = document.getElementById('root');
if (!root) throw new Error('The page has no root element');
createRoot(root).render(
  <ConfirmationProvider>
    <main className="gallery">
      <LoginCards />
      <Controls />
      <Notebook />
    </main>
  </ConfirmationProvider>,
);
