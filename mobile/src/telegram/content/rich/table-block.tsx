import type { td } from '../../../tg-core';
import { View } from '../../../ui/kit';
import { useTheme } from '../../../ui/theme';
import type { RichRenderContext } from './context';
import { Credit, RichTextView, sized } from './rich-text';

const ALIGN = {
  pageBlockHorizontalAlignmentLeft: 'left',
  pageBlockHorizontalAlignmentCenter: 'center',
  pageBlockHorizontalAlignmentRight: 'right',
} as const;

/** A table. It scrolls if it is wider than the bubble. */
export function TableBlock({ table, context }: { table: td.pageBlockTable; context: RichRenderContext }) {
  const { line, panel2, text } = useTheme();
  const { is_bordered, is_striped, is_compact, cells } = table;
  const unit = is_compact ? 64 : 88;
  const border = is_bordered ? `1px solid ${line}` : undefined;
  return (
    <>
      <Credit text={table.caption} context={context} />
      <View style={{ display: 'block', overflowX: 'auto' }}>
        <table style={{ borderCollapse: 'collapse', border, direction: context.rtl ? 'rtl' : undefined }}>
          <tbody>
            {cells.map((row, at) => (
              <tr key={at} style={{ backgroundColor: is_striped && at % 2 === 1 ? panel2 : undefined }}>
                {row.map((cell, column) => {
                  const Cell = cell.is_header ? 'th' : 'td';
                  const columns = Math.max(1, cell.colspan);
                  return (
                    <Cell
                      key={column}
                      colSpan={columns}
                      rowSpan={Math.max(1, cell.rowspan)}
                      style={{
                        boxSizing: 'border-box',
                        minWidth: unit * columns,
                        maxWidth: unit * columns,
                        padding: is_compact ? '3px 5px' : '6px 8px',
                        border,
                        backgroundColor: cell.is_header ? panel2 : undefined,
                        color: text,
                        textAlign: ALIGN[cell.align['@type']],
                        verticalAlign: 'top',
                      }}
                    >
                      <RichTextView
                        text={cell.text}
                        context={context}
                        style={sized(14, 18, { textAlign: ALIGN[cell.align['@type']], fontWeight: cell.is_header ? 700 : 400 })}
                      />
                    </Cell>
                  );
                })}
              </tr>
            ))}
          </tbody>
        </table>
      </View>
    </>
  );
}
