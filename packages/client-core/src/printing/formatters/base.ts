/*
 * Builds a ticket in fixed order: header, the body from the subclass, then footer. They all write
 * to the page of one shared draft, which also carries the context, options, template and partner.
 * Only when the page is complete does a last pass adapt its commands to the medium, so a subclass
 * needn't do so.
 */
import type { PrintTemplateContent } from '@marwinto/shared/server-api';
import type { PrintCommand } from '../commands.ts';
import { TicketPage } from '../ticket-page.ts';
import {
  type DocumentPrintOptions,
  deriveLineWidth,
  type FormatterContext,
  isDotMatrix,
  type TicketDraft,
} from './context.ts';
import { appendFooter } from './footer.ts';
import { appendHeader } from './header.ts';
import { resolveTicketPartner, wrapDeletedPartnerText } from './partner-name.ts';

/** Lays out a document as print commands. Each kind of document brings its title and body. */
export abstract class BaseFormatter<Options extends DocumentPrintOptions> {
  format(
    context: FormatterContext,
    options: Options,
    template: Partial<PrintTemplateContent> = {},
  ): PrintCommand[] {
    const draft: TicketDraft<Options> = {
      page: new TicketPage(deriveLineWidth(context.medium, template)),
      context,
      options,
      template,
      partner: resolveTicketPartner(options, context),
    };
    appendHeader(draft, this.getTitle(draft));
    this.appendBody(draft);
    appendFooter(draft);
    return draft.page.commands.map((command) => finishCommand(command, draft));
  }

  protected abstract getTitle(draft: TicketDraft<Options>): string;
  protected abstract appendBody(draft: TicketDraft<Options>): void;
}

function finishCommand(command: PrintCommand, draft: TicketDraft): PrintCommand {
  if (command.type === 'line' && isDotMatrix(draft)) return { ...command, solid: true };
  if (command.type !== 'text') return command;
  // Enlarged characters take more columns: at double width a line of 100 holds 50, and the text
  // must wrap to that.
  const columns = Math.floor(draft.page.lineWidth / (command.width ?? 1));
  return { ...command, content: wrapDeletedPartnerText(command.content, columns) };
}

export function appendRemark({ page, options }: TicketDraft): void {
  // Leaving before the rule keeps a document without a remark from getting a stray line.
  if (!options.remark) return;
  page.rule();
  page.line(`备注: ${options.remark}`);
}
