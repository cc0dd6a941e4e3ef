-- Orders: a card of one order and its lines. The host's scripts number the lines and keep the total.

INSERT INTO PROGRAM VALUES('ORDERS',1,'ORDER','ORDERLINE','&Commandes','&Orders',
  'Nouvelle commande : Ctrl+N, le client (F4 pour la liste), Tab jusqu''aux lignes (ou F6), puis F9 pour '||
  'l''ajouter. Pour chercher, remplissez un champ et tapez F3. Ctrl+S enregistre une modification.',
  'For a new order press Ctrl+N, enter the customer (F4 shows the list), go to the lines with Tab or F6, and add '||
  'it with F9. To search, fill in one field and press F3. Ctrl+S saves a change.');

-- $LST holds the columns of the records found, $IMP those that are printed. A search brings the customers' names along:
-- as a SELECT, so that users' conditions may go on naming columns without their table.
INSERT INTO GROUP_ VALUES
  ('ORDERS','ORDER','ORDERS',1,
   '<Sql><Join SourceTableName="ORDERS" JoinTableName="CUSTOMERS" Type="Inner"
               DestField="CUSTOMER_NAME,STREET,POSTCODE,CITY">
      <JoinCol SourceTableCol="CUSTOMER_ID" JoinTableCol="CUSTOMER_ID"/></Join></Sql>'),
  ('ORDERS','ORDERLINE','ORDER_LINES',2,
   '<Sql><Join SourceTableName="ORDER_LINES" JoinTableName="PRODUCTS" Type="Inner" DestField="PRODUCT_NAME">
      <JoinCol SourceTableCol="PRODUCT_ID" JoinTableCol="PRODUCT_ID"/></Join>
      <ComputedField DestField="AMOUNT">ROUND(QUANTITY*ORDER_LINES.PRICE,2)</ComputedField></Sql>'),
  ('ORDERS','$LST','ORDERS',NULL,
   '<Sql><ComputedField DestField="CUSTOMER_NAME">(SELECT NAME FROM CUSTOMERS
      WHERE CUSTOMER_ID=ORDERS.CUSTOMER_ID)</ComputedField></Sql>'),
  ('ORDERS','$IMP','ORDERS',NULL,
   '<Sql><ComputedField DestField="CUSTOMER_NAME">(SELECT NAME FROM CUSTOMERS
      WHERE CUSTOMER_ID=ORDERS.CUSTOMER_ID)</ComputedField></Sql>');

INSERT INTO FIELD VALUES
  ('ORDERS','ORDER','ORDER_ID',8,0x20|0x80000,NULL),
  ('ORDERS','ORDER','CUSTOMER_ID',8,0x400|0x8000|0x10000|0x100,'JOIN_CUSTOMER'),
  ('ORDERS','ORDER','CUSTOMER_NAME',40,0x2|0x40,NULL),
  ('ORDERS','ORDER','STREET',40,0x2|0x40,NULL),
  ('ORDERS','ORDER','POSTCODE',8,0x2|0x40,NULL),
  ('ORDERS','ORDER','CITY',30,0x2|0x40,NULL),
  ('ORDERS','ORDER','ORDERED',10,0x400|0x200,'TODAY'),
  ('ORDERS','ORDER','DELIVERY',10,0,NULL),
  ('ORDERS','ORDER','STATUS',12,0x400|0x200,'FIRST_STATUS'),
  ('ORDERS','ORDER','SHIPPING',12,0x400|0x200,'USUAL_SHIPPING'),
  ('ORDERS','ORDER','NOTE',0,0x8000,NULL),
  ('ORDERS','ORDER','TOTAL',17,0x2,NULL),

  ('ORDERS','ORDERLINE','LINE_NO',4,0x20|0x2,NULL),
  ('ORDERS','ORDERLINE','PRODUCT_ID',8,0x400|0x8000|0x10000|0x100,'JOIN_PRODUCT'),
  ('ORDERS','ORDERLINE','PRODUCT_NAME',40,0x2|0x40,NULL),
  ('ORDERS','ORDERLINE','QUANTITY',8,0x400,NULL),
  ('ORDERS','ORDERLINE','PRICE',13,0x400,NULL),
  ('ORDERS','ORDERLINE','AMOUNT',17,0x2|0x40,NULL),

  ('ORDERS','$LST','ORDER_ID',8,0x20,NULL),
  ('ORDERS','$LST','ORDERED',10,0,NULL),
  ('ORDERS','$LST','CUSTOMER_ID',8,0,NULL),
  ('ORDERS','$LST','CUSTOMER_NAME',36,0x40,NULL),
  ('ORDERS','$LST','STATUS',12,0,NULL),
  ('ORDERS','$LST','TOTAL',17,0,NULL),

  ('ORDERS','$IMP','ORDER_ID',8,0x20,NULL),
  ('ORDERS','$IMP','ORDERED',10,0,NULL),
  ('ORDERS','$IMP','CUSTOMER_ID',8,0x1,NULL),
  ('ORDERS','$IMP','CUSTOMER_NAME',26,0x40,NULL),
  ('ORDERS','$IMP','STATUS',8,0,NULL),
  ('ORDERS','$IMP','TOTAL',17,0,NULL);

INSERT INTO CONTROL VALUES
  ('ORDERS','ORDER_ID','number',44,52,52,44,11),
  ('ORDERS','CUSTOMER_ID','number',44,52,66,44,11),
  ('ORDERS','CUSTOMER_NAME','edit',0,100,66,130,11),
  ('ORDERS','STREET','edit',44,52,80,178,11),
  ('ORDERS','POSTCODE','edit',44,52,94,44,11),
  ('ORDERS','CITY','edit',0,100,94,130,11),
  ('ORDERS','TOTAL','total',36,164,52,66,11),
  ('ORDERS','ORDERED','date',42,286,52,66,11),
  ('ORDERS','DELIVERY','date',42,286,66,66,11),
  ('ORDERS','STATUS','choice',42,286,80,66,60),
  ('ORDERS','SHIPPING','choice',42,286,94,66,60),
  ('ORDERS','NOTES','heading',0,360,52,130,9),
  ('ORDERS','NOTE','memo',0,360,62,130,43);

INSERT INTO ATOM(PROGRAM,NAME,TYPE,TEXT) VALUES
  ('ORDERS','FIRST_STATUS',1,'SELECT ''N'''),
  ('ORDERS','USUAL_SHIPPING',1,'SELECT ''P'''),
  ('ORDERS','LIST_NOTES',1,
   'SELECT NOTE INTO $CODE FROM ORDERS WHERE LENGTH(NOTE)<80 GROUP BY NOTE ORDER BY COUNT(*) DESC,NOTE LIMIT 20'),
  ('ORDERS','JOIN_CUSTOMER',1,
   'SELECT NAME,STREET,POSTCODE,CITY INTO :ORDER.CUSTOMER_NAME,:ORDER.STREET,:ORDER.POSTCODE,:ORDER.CITY
    FROM CUSTOMERS WHERE CUSTOMER_ID=:ORDER.CUSTOMER_ID'),
  ('ORDERS','JOIN_PRODUCT',1,
   'SELECT NAME,PRICE INTO :ORDERLINE.PRODUCT_NAME,:ORDERLINE.PRICE FROM PRODUCTS
    WHERE PRODUCT_ID=:ORDERLINE.PRODUCT_ID'),

  -- A line gets its number with its product, and another one if that is taken when it is inserted (1136). The total
  -- follows when a field of a line is left (1211) or checked, when a line is deleted, and before the order is inserted
  -- (1135) or updated (1137).
  ('ORDERS','$FLDAFTERJOIN.ORDERLINE.PRODUCT_ID',4,'native LINE_NUMBER'),
  ('ORDERS','$EVENT1136.ORDERLINE',4,'native FREE_NUMBER'),
  ('ORDERS','$EVENT1211.ORDERLINE',4,'native ORDER_TOTAL'),
  ('ORDERS','$FLDVALID.ORDERLINE.QUANTITY',4,'native ORDER_TOTAL'),
  ('ORDERS','$FLDVALID.ORDERLINE.PRICE',4,'native ORDER_TOTAL'),
  ('ORDERS','$LINEDELETED.ORDERLINE',4,'native ORDER_TOTAL'),
  ('ORDERS','$EVENT1135',4,'native ORDER_TOTAL'),
  ('ORDERS','$EVENT1137',4,'native ORDER_TOTAL'),
  ('ORDERS','$EVENT1136.ORDER',4,'native BEGIN_COPY'),
  -- When the order's row is updated (1161), so are its lines.
  ('ORDERS','$EVENT1161.ORDER',4,'native STORED_TOTAL');

INSERT INTO MACRO VALUES
  ('ORDERS','OPENING',1,0,'&Dernières commandes','&Latest Orders',' ORDER BY ORDER_ID DESC LIMIT 100',NULL),
  ('ORDERS','OPEN_ORDERS',1,0x0500,'Commandes en &attente\aF5','O&pen Orders\aF5',
   ' WHERE STATUS<>''S'' ORDER BY ORDER_ID DESC',NULL),
  ('ORDERS','ALL_ORDERS',1,0,'&Toutes les commandes','&All Orders',' ORDER BY ORDER_ID DESC',NULL),
  ('ORDERS','BEST_CUSTOMERS',4,0,'Meilleurs clients','Best Customers',
   'NAME AS Customer,CITY AS City,COUNT(*) AS Orders,ROUND(SUM(TOTAL),2) AS Sales
    FROM ORDERS JOIN CUSTOMERS USING(CUSTOMER_ID) GROUP BY CUSTOMERS.CUSTOMER_ID ORDER BY 4 DESC LIMIT 25',
   'NAME AS Client,CITY AS Ville,COUNT(*) AS Commandes,ROUND(SUM(TOTAL),2) AS Ventes
    FROM ORDERS JOIN CUSTOMERS USING(CUSTOMER_ID) GROUP BY CUSTOMERS.CUSTOMER_ID ORDER BY 4 DESC LIMIT 25');
