-- The tables of version 23, from which the migrations are tried. They stay as they were, whatever the models become.
-- The migration probe carries a copy, made with `gzip -n9`.

create table tenants (
  id text primary key not null, _status text, _changed text, name text, status text,
  voice_input_enabled integer, is_deleted integer, last_modified real
);

create table shops (
  id text primary key not null, _status text, _changed text, tenant_id text, is_deleted integer,
  created_at real, last_modified real, name text, code text, status text, is_default integer,
  is_headquarters integer, phone text, mobile text, address text, created_by text
);

create table drafts (
  id text primary key not null, _status text, _changed text, type text, bill_no text, data text, reason text,
  server_version text, conflict_status text, conflict_table text, header_record_id text,
  source_record_ids text, snapshot_status text, created_at real, updated_at real
);

create table product_categories (
  id text primary key not null, _status text, _changed text, tenant_id text, is_deleted integer,
  created_at real, last_modified real, name text, sort_order real, parent_id text
);

create table brands (
  id text primary key not null, _status text, _changed text, tenant_id text, is_deleted integer,
  created_at real, last_modified real, name text, sort_order real, pinyin text
);

create table sizes (
  id text primary key not null, _status text, _changed text, tenant_id text, is_deleted integer,
  created_at real, last_modified real, name text, sort_order real
);

create table colors (
  id text primary key not null, _status text, _changed text, tenant_id text, is_deleted integer,
  created_at real, last_modified real, name text, sort_order real, hex_code text
);

create table product_unit_conversions (
  id text primary key not null, _status text, _changed text, tenant_id text, is_deleted integer,
  created_at real, last_modified real, product_business_id text, pack_unit_name text, pack_ratio real
);
create index product_unit_conversions_product_business_id on product_unit_conversions (product_business_id);

create table products (
  id text primary key not null, _status text, _changed text, tenant_id text, is_deleted integer,
  created_at real, last_modified real, sequence real, event_type text, is_latest integer, event_id text,
  prev_event_id text, business_id text, code text, pinyin text, barcode text, status text, images text,
  category_id text, brand_id text, description text, cost_price real, retail_price real, price1 real,
  price2 real, price3 real, is_pack_price integer, spec_mode text, measure_unit text, axis1_label text,
  axis2_label text, origin_bill_no text, created_by text, adjusted_by text, adjusted_reason text,
  effective_at real
);
create index products_business_id on products (business_id);
create index products_code on products (code);
create index idx_products_created_event_browse
  on products (tenant_id, is_latest, is_deleted, created_at DESC, business_id);
create index idx_products_latest_facet on products (tenant_id, is_latest, is_deleted, category_id, status);
create index idx_products_latest_barcode on products (tenant_id, is_latest, is_deleted, barcode);
create unique index idx_products_tenant_business_live
  on products (tenant_id, business_id) where is_latest = 1 and is_deleted = 0 and business_id <> '';

create table product_skus (
  id text primary key not null, _status text, _changed text, tenant_id text, is_deleted integer,
  created_at real, last_modified real, sequence real, event_type text, is_latest integer, event_id text,
  prev_event_id text, business_id text, product_id text, product_business_id text, sku text, color_id text,
  size_id text, barcode text, cost_price real, retail_price real, is_pack_price integer, origin_bill_no text,
  adjusted_by text, adjusted_reason text, effective_at real
);
create index product_skus_business_id on product_skus (business_id);
create index product_skus_product_business_id on product_skus (product_business_id);
create index product_skus_sku on product_skus (sku);
create index product_skus_color_id on product_skus (color_id);
create index product_skus_size_id on product_skus (size_id);
create index product_skus_barcode on product_skus (barcode);
create unique index idx_product_skus_tenant_business_live
  on product_skus (tenant_id, business_id) where is_latest = 1 and is_deleted = 0 and business_id <> '';

create table product_suppliers (
  id text primary key not null, _status text, _changed text, tenant_id text, is_deleted integer,
  created_at real, last_modified real, sequence real, event_type text, is_latest integer, event_id text,
  prev_event_id text, business_id text, is_pack_price integer, pack_ratio real, pack_unit_name text,
  product_business_id text, supplier_id text, is_default integer, supplier_price real,
  supplier_product_code text
);
create index product_suppliers_business_id on product_suppliers (business_id);
create index product_suppliers_product_business_id on product_suppliers (product_business_id);
create index product_suppliers_supplier_id on product_suppliers (supplier_id);
create unique index idx_product_suppliers_tenant_business_live
  on product_suppliers (tenant_id, business_id) where is_latest = 1 and is_deleted = 0 and business_id <> '';

create table product_sku_suppliers (
  id text primary key not null, _status text, _changed text, tenant_id text, is_deleted integer,
  created_at real, last_modified real, sequence real, event_type text, is_latest integer, event_id text,
  prev_event_id text, business_id text, is_pack_price integer, pack_ratio real, pack_unit_name text,
  product_business_id text, supplier_id text, is_default integer, supplier_price real, sku_business_id text,
  supplier_product_code text
);
create index product_sku_suppliers_business_id on product_sku_suppliers (business_id);
create index product_sku_suppliers_product_business_id on product_sku_suppliers (product_business_id);
create index product_sku_suppliers_supplier_id on product_sku_suppliers (supplier_id);
create index product_sku_suppliers_sku_business_id on product_sku_suppliers (sku_business_id);
create unique index idx_product_sku_suppliers_tenant_business_live
  on product_sku_suppliers (tenant_id, business_id) where is_latest = 1 and is_deleted = 0 and business_id <> '';

create table suppliers (
  id text primary key not null, _status text, _changed text, tenant_id text, is_deleted integer,
  created_at real, last_modified real, name text, pinyin text, contact text, phone text, mobile text,
  email text, address text, bank_name text, bank_account text, remark text, created_by text
);
create index suppliers_name on suppliers (name);
create index suppliers_phone on suppliers (phone);

create table member_levels (
  id text primary key not null, _status text, _changed text, tenant_id text, is_deleted integer,
  created_at real, last_modified real, name text, discount real, min_amount real, points_rate real,
  sort_order real
);

create table customers (
  id text primary key not null, _status text, _changed text, tenant_id text, is_deleted integer,
  created_at real, last_modified real, name text, pinyin text, phone text, mobile text, email text,
  address text, gender text, birthday real, member_level_id text, member_no text, tags text, remark text,
  credit_limit real, over_credit_action text, created_by text
);
create index customers_name on customers (name);
create index customers_phone on customers (phone);
create index idx_customers_tenant_deleted_created_at on customers (tenant_id, is_deleted, created_at);

create table customer_tags (
  id text primary key not null, _status text, _changed text, tenant_id text, is_deleted integer,
  created_at real, last_modified real, name text, sort_order real, color text, description text
);

create table stock_movements (
  id text primary key not null, _status text, _changed text, tenant_id text, is_deleted integer,
  created_at real, last_modified real, is_pack_price integer, pack_ratio real, pack_unit_name text,
  shop_id text, sku_business_id text, sku text, quantity real, type text, operated_by text, occurred_at real,
  operated_at real, reference_type text, reference_no text, unit_cost real, total_cost real, unit_price real,
  remark text
);
create index stock_movements_occurred_at on stock_movements (occurred_at);
create index idx_stock_movements_tenant_sku_shop on stock_movements (tenant_id, sku_business_id, shop_id);
create index idx_stock_movements_tenant_reference_no on stock_movements (tenant_id, reference_no);

create table sku_inventory_balances (
  id text primary key not null, _status text, _changed text, tenant_id text, shop_id text,
  sku_business_id text, product_business_id text, quantity real, total_in_quantity real,
  total_out_quantity real, updated_at real
);
create index sku_inventory_balances_sku_business_id on sku_inventory_balances (sku_business_id);
create index sku_inventory_balances_product_business_id on sku_inventory_balances (product_business_id);

create table product_inventory_balances (
  id text primary key not null, _status text, _changed text, tenant_id text, shop_id text,
  product_business_id text, product_code text, total_quantity real, total_in_quantity real,
  total_out_quantity real, product_created_at real, category_id text, status text, updated_at real
);
create index product_inventory_balances_product_business_id
  on product_inventory_balances (product_business_id);
create index idx_product_inventory_balances_tenant_shop_stock
  on product_inventory_balances (tenant_id, shop_id, total_quantity, category_id, status, product_business_id);

create table inventory_projection_meta (
  id text primary key not null, _status text, _changed text, tenant_id text, projection_version real,
  initial_build_completed integer, needs_rebuild integer, updated_at real
);

create table stock_alerts (
  id text primary key not null, _status text, _changed text, tenant_id text, is_deleted integer,
  created_at real, last_modified real, shop_id text, sku_id text, alert_type text, status text,
  current_quantity real, deficit real, handled_by text, handled_at text, solution text
);
create index stock_alerts_sku_id on stock_alerts (sku_id);

create table inventory_checks (
  id text primary key not null, _status text, _changed text, tenant_id text, is_deleted integer,
  created_at real, last_modified real, sequence real, event_type text, is_latest integer, event_id text,
  prev_event_id text, shop_id text, bill_no text, status text, total_quantity real, remark text,
  operated_by text, created_by text, cancelled_at real, cancelled_by text, cancelled_reason text,
  check_date real, diff_quantity real, diff_amount real, completed_at real, completed_by text
);
create index inventory_checks_bill_no on inventory_checks (bill_no);
create index idx_inventory_checks_tenant_latest_check_date
  on inventory_checks (tenant_id, is_latest, is_deleted, check_date);

create table inventory_check_details (
  id text primary key not null, _status text, _changed text, tenant_id text, is_deleted integer,
  created_at real, last_modified real, sequence real, event_type text, is_latest integer, event_id text,
  prev_event_id text, is_pack_price integer, pack_ratio real, pack_unit_name text, shop_id text, bill_no text,
  line_business_id text, sort_order real, sku_business_id text, product_business_id text, product_code text,
  sku text, color_name text, size_name text, check_id text, book_quantity real, actual_quantity real,
  cost_price real, remark text
);
create index inventory_check_details_bill_no on inventory_check_details (bill_no);
create index inventory_check_details_sku_business_id on inventory_check_details (sku_business_id);

create table inventory_transfers (
  id text primary key not null, _status text, _changed text, tenant_id text, is_deleted integer,
  created_at real, last_modified real, sequence real, event_type text, is_latest integer, event_id text,
  prev_event_id text, shop_id text, bill_no text, status text, total_quantity real, remark text,
  operated_by text, created_by text, cancelled_at real, cancelled_by text, cancelled_reason text,
  bill_date real, source_shop_id text, target_shop_id text, total_lines real
);
create index inventory_transfers_bill_no on inventory_transfers (bill_no);
create index idx_inventory_transfers_tenant_latest_bill_date
  on inventory_transfers (tenant_id, is_latest, is_deleted, bill_date);

create table inventory_transfer_details (
  id text primary key not null, _status text, _changed text, tenant_id text, is_deleted integer,
  created_at real, last_modified real, sequence real, event_type text, is_latest integer, event_id text,
  prev_event_id text, is_pack_price integer, pack_ratio real, pack_unit_name text, shop_id text, bill_no text,
  line_business_id text, sort_order real, sku_business_id text, product_business_id text, product_code text,
  sku text, color_name text, size_name text, transfer_id text, quantity real, unit_cost_snapshot real,
  total_cost real, remark text
);
create index inventory_transfer_details_bill_no on inventory_transfer_details (bill_no);
create index inventory_transfer_details_sku_business_id on inventory_transfer_details (sku_business_id);

create table warehouse_locations (
  id text primary key not null, _status text, _changed text, tenant_id text, is_deleted integer,
  created_at real, last_modified real, shop_id text, name text, type text, parent_id text, sort_order real,
  is_default integer, status text, remark text
);

create table purchase_orders (
  id text primary key not null, _status text, _changed text, tenant_id text, is_deleted integer,
  created_at real, last_modified real, sequence real, event_type text, is_latest integer, event_id text,
  prev_event_id text, shop_id text, bill_no text, status text, total_quantity real, remark text,
  operated_by text, created_by text, cancelled_at real, cancelled_by text, cancelled_reason text,
  bill_date real, supplier_id text, supplier_name text, total_amount real, discount_amount real,
  final_amount real, paid_amount real, original_order_id text
);
create index purchase_orders_bill_no on purchase_orders (bill_no);
create index purchase_orders_supplier_id on purchase_orders (supplier_id);
create index purchase_orders_original_order_id on purchase_orders (original_order_id);
create index idx_purchase_orders_tenant_latest_bill_date
  on purchase_orders (tenant_id, is_latest, is_deleted, bill_date);

create table purchase_order_details (
  id text primary key not null, _status text, _changed text, tenant_id text, is_deleted integer,
  created_at real, last_modified real, sequence real, event_type text, is_latest integer, event_id text,
  prev_event_id text, is_pack_price integer, pack_ratio real, pack_unit_name text, shop_id text, bill_no text,
  line_business_id text, sort_order real, sku_business_id text, product_business_id text, product_code text,
  sku text, color_name text, size_name text, order_id text, quantity real, unit_price real, amount real,
  barcode text, remark text
);
create index purchase_order_details_bill_no on purchase_order_details (bill_no);
create index purchase_order_details_sku_business_id on purchase_order_details (sku_business_id);

create table purchase_returns (
  id text primary key not null, _status text, _changed text, tenant_id text, is_deleted integer,
  created_at real, last_modified real, sequence real, event_type text, is_latest integer, event_id text,
  prev_event_id text, shop_id text, bill_no text, status text, total_quantity real, remark text,
  operated_by text, created_by text, cancelled_at real, cancelled_by text, cancelled_reason text,
  bill_date real, supplier_id text, supplier_name text, total_amount real, original_order_id text
);
create index purchase_returns_bill_no on purchase_returns (bill_no);
create index purchase_returns_supplier_id on purchase_returns (supplier_id);
create index idx_purchase_returns_tenant_latest_bill_date
  on purchase_returns (tenant_id, is_latest, is_deleted, bill_date);

create table purchase_return_details (
  id text primary key not null, _status text, _changed text, tenant_id text, is_deleted integer,
  created_at real, last_modified real, sequence real, event_type text, is_latest integer, event_id text,
  prev_event_id text, is_pack_price integer, pack_ratio real, pack_unit_name text, shop_id text, bill_no text,
  line_business_id text, sort_order real, sku_business_id text, product_business_id text, product_code text,
  sku text, color_name text, size_name text, return_id text, quantity real, unit_price real, amount real,
  unit_cost_snapshot real, total_cost real, reason text, original_detail_id text
);
create index purchase_return_details_bill_no on purchase_return_details (bill_no);
create index purchase_return_details_sku_business_id on purchase_return_details (sku_business_id);

create table sales_orders (
  id text primary key not null, _status text, _changed text, tenant_id text, is_deleted integer,
  created_at real, last_modified real, sequence real, event_type text, is_latest integer, event_id text,
  prev_event_id text, shop_id text, bill_no text, status text, total_quantity real, remark text,
  operated_by text, created_by text, cancelled_at real, cancelled_by text, cancelled_reason text,
  bill_date real, customer_id text, customer_name text, total_amount real, discount_amount real,
  final_amount real, paid_amount real, payment_type text, payment_method text, original_order_id text
);
create index sales_orders_bill_no on sales_orders (bill_no);
create index sales_orders_original_order_id on sales_orders (original_order_id);
create index idx_sales_orders_tenant_latest_bill_date
  on sales_orders (tenant_id, is_latest, is_deleted, bill_date);
create index idx_sales_orders_tenant_customer_latest_bill_date
  on sales_orders (tenant_id, customer_id, is_latest, is_deleted, bill_date);
create index idx_sales_orders_tenant_bill_no_latest
  on sales_orders (tenant_id, bill_no, is_latest, is_deleted);

create table sales_order_details (
  id text primary key not null, _status text, _changed text, tenant_id text, is_deleted integer,
  created_at real, last_modified real, sequence real, event_type text, is_latest integer, event_id text,
  prev_event_id text, is_pack_price integer, pack_ratio real, pack_unit_name text, shop_id text, bill_no text,
  line_business_id text, sort_order real, sku_business_id text, product_business_id text, product_code text,
  sku text, color_name text, size_name text, order_id text, quantity real, unit_price real, amount real,
  final_amount real, unit_cost_snapshot real, total_cost real
);
create index sales_order_details_bill_no on sales_order_details (bill_no);
create index sales_order_details_sku_business_id on sales_order_details (sku_business_id);
create index idx_sales_order_details_tenant_product_latest_sku
  on sales_order_details (tenant_id, product_business_id, is_latest, is_deleted, sku_business_id);

create table sales_exchanges (
  id text primary key not null, _status text, _changed text, tenant_id text, is_deleted integer,
  created_at real, last_modified real, sequence real, event_type text, is_latest integer, event_id text,
  prev_event_id text, shop_id text, bill_no text, status text, total_quantity real, remark text,
  operated_by text, created_by text, cancelled_at real, cancelled_by text, cancelled_reason text,
  bill_date real, customer_id text, customer_name text, return_total_amount real, out_total_amount real,
  discount_amount real, net_amount real, paid_amount real, original_order_id text
);
create index sales_exchanges_bill_no on sales_exchanges (bill_no);
create index sales_exchanges_original_order_id on sales_exchanges (original_order_id);
create index idx_sales_exchanges_tenant_latest_bill_date
  on sales_exchanges (tenant_id, is_latest, is_deleted, bill_date);
create index idx_sales_exchanges_tenant_customer_latest_bill_date
  on sales_exchanges (tenant_id, customer_id, is_latest, is_deleted, bill_date);
create index idx_sales_exchanges_tenant_bill_no_latest
  on sales_exchanges (tenant_id, bill_no, is_latest, is_deleted);

create table sales_exchange_return_details (
  id text primary key not null, _status text, _changed text, tenant_id text, is_deleted integer,
  created_at real, last_modified real, sequence real, event_type text, is_latest integer, event_id text,
  prev_event_id text, is_pack_price integer, pack_ratio real, pack_unit_name text, shop_id text, bill_no text,
  line_business_id text, sort_order real, sku_business_id text, product_business_id text, product_code text,
  sku text, color_name text, size_name text, exchange_id text, quantity real, unit_price real, amount real,
  unit_cost_snapshot real, total_cost real, reason text, original_detail_id text
);
create index sales_exchange_return_details_bill_no on sales_exchange_return_details (bill_no);
create index sales_exchange_return_details_sku_business_id on sales_exchange_return_details (sku_business_id);
create index sales_exchange_return_details_original_detail_id
  on sales_exchange_return_details (original_detail_id);
create index idx_sales_exchange_return_details_tenant_product_latest_sku
  on sales_exchange_return_details (tenant_id, product_business_id, is_latest, is_deleted, sku_business_id);

create table sales_exchange_out_details (
  id text primary key not null, _status text, _changed text, tenant_id text, is_deleted integer,
  created_at real, last_modified real, sequence real, event_type text, is_latest integer, event_id text,
  prev_event_id text, is_pack_price integer, pack_ratio real, pack_unit_name text, shop_id text, bill_no text,
  line_business_id text, sort_order real, sku_business_id text, product_business_id text, product_code text,
  sku text, color_name text, size_name text, exchange_id text, quantity real, unit_price real, amount real,
  unit_cost_snapshot real, total_cost real
);
create index sales_exchange_out_details_bill_no on sales_exchange_out_details (bill_no);
create index sales_exchange_out_details_sku_business_id on sales_exchange_out_details (sku_business_id);
create index idx_sales_exchange_out_details_tenant_product_latest_sku
  on sales_exchange_out_details (tenant_id, product_business_id, is_latest, is_deleted, sku_business_id);

create table receipts (
  id text primary key not null, _status text, _changed text, tenant_id text, is_deleted integer,
  created_at real, last_modified real, shop_id text, bill_no text, receipt_date real, amount real,
  payment_method text, customer_id text, customer_name text, reference_type text, reference_no text,
  remark text, created_by text
);
create index receipts_bill_no on receipts (bill_no);
create index receipts_reference_no on receipts (reference_no);
create index idx_receipts_tenant_deleted_receipt_date on receipts (tenant_id, is_deleted, receipt_date);
create index idx_receipts_tenant_customer_deleted_receipt_date
  on receipts (tenant_id, customer_id, is_deleted, receipt_date);

create table payments (
  id text primary key not null, _status text, _changed text, tenant_id text, is_deleted integer,
  created_at real, last_modified real, shop_id text, bill_no text, payment_date real, amount real,
  payment_method text, supplier_id text, supplier_name text, reference_type text, reference_no text,
  remark text, created_by text
);
create index payments_bill_no on payments (bill_no);
create index payments_supplier_id on payments (supplier_id);
create index payments_reference_no on payments (reference_no);
create index idx_payments_tenant_deleted_payment_date on payments (tenant_id, is_deleted, payment_date);

create table expenses (
  id text primary key not null, _status text, _changed text, tenant_id text, is_deleted integer,
  created_at real, last_modified real, shop_id text, bill_no text, expense_date real, expense_type text,
  amount real, payment_method text, payee text, description text
);
create index expenses_bill_no on expenses (bill_no);
create index idx_expenses_tenant_deleted_expense_date on expenses (tenant_id, is_deleted, expense_date);

create table partner_ar_flows (
  id text primary key not null, _status text, _changed text, tenant_id text, is_deleted integer,
  created_at real, last_modified real, shop_id text, partner_type text, partner_id text, flow_type text,
  amount real, reference_type text, reference_no text, remark text, operated_by text, occurred_at real,
  operated_at real
);
create index partner_ar_flows_reference_no on partner_ar_flows (reference_no);
create index idx_partner_ar_flows_tenant_partner_occurred_at
  on partner_ar_flows (tenant_id, partner_id, occurred_at);

create table settlement_allocations (
  id text primary key not null, _status text, _changed text, tenant_id text, is_deleted integer,
  created_at real, last_modified real, shop_id text, direction text, source_bill_no text, order_table text,
  order_bill_no text, order_sequence real, order_event_id text, action text, amount real, origin text,
  operated_by text, occurred_at real
);
create index settlement_allocations_source_bill_no on settlement_allocations (source_bill_no);
create index settlement_allocations_order_bill_no on settlement_allocations (order_bill_no);

create table partner_wallet_flows (
  id text primary key not null, _status text, _changed text, tenant_id text, is_deleted integer,
  created_at real, last_modified real, shop_id text, partner_type text, partner_id text, flow_type text,
  amount real, deposit_amount real, credit_amount real, reference_type text, reference_no text, remark text,
  operated_by text, occurred_at real, operated_at real
);
create index partner_wallet_flows_reference_no on partner_wallet_flows (reference_no);
create index idx_partner_wallet_flows_tenant_partner_occurred_at
  on partner_wallet_flows (tenant_id, partner_id, occurred_at);

create table partner_account_balances (
  id text primary key not null, _status text, _changed text, tenant_id text, shop_id text, partner_type text,
  partner_id text, balance real, updated_at real
);
create index partner_account_balances_partner_id on partner_account_balances (partner_id);
create index idx_partner_account_balances_tenant_shop_type_partner
  on partner_account_balances (tenant_id, shop_id, partner_type, partner_id, balance);

create table partner_account_projection_meta (
  id text primary key not null, _status text, _changed text, tenant_id text, projection_version real,
  initial_build_completed integer, needs_rebuild integer, updated_at real
);

create table users (
  id text primary key not null, _status text, _changed text, tenant_id text, name text, status text,
  is_deleted integer, last_modified real
);

create table user_shops (
  id text primary key not null, _status text, _changed text, tenant_id text, is_deleted integer,
  created_at real, last_modified real, user_id text, shop_id text, role_id text, is_default integer,
  created_by text
);

create table roles (
  id text primary key not null, _status text, _changed text, tenant_id text, is_deleted integer,
  created_at real, last_modified real, name text, code text, permissions text, is_system integer,
  description text
);

create table sessions (
  id text primary key not null, _status text, _changed text, tenant_id text, user_id text, token text,
  expires_at real, last_active_at real, is_revoked integer, device_id text, device_type text, ip_address text,
  user_agent text, created_at real
);

create table operation_logs (
  id text primary key not null, _status text, _changed text, tenant_id text, is_deleted integer,
  created_at real, last_modified real, user_id text, operation_type text, module text, action text,
  resource_type text, resource_id text, changes text, operated_at real
);
create index operation_logs_resource_id on operation_logs (resource_id);
create index operation_logs_operated_at on operation_logs (operated_at);

create table print_templates (
  id text primary key not null, _status text, _changed text, tenant_id text, is_deleted integer,
  created_at real, last_modified real, name text, template_type text, paper_size text, content text,
  is_default integer
);

create table sales_drafts (
  id text primary key not null, _status text, _changed text, tenant_id text, is_deleted integer,
  created_at real, last_modified real, shop_id text, status text, expires_at real, created_by text,
  deleted_by text, deleted_at real, payload_json text, summary_json text
);

create table ai_conversations (
  id text primary key not null, _status text, _changed text, tenant_id text, user_id text, title text,
  summary text, created_at real, updated_at real
);

create table ai_messages (
  id text primary key not null, _status text, _changed text, conversation_id text, role text, content text,
  turn_json text, cards_json text, created_at real
);
create index ai_messages_conversation_id on ai_messages (conversation_id);
